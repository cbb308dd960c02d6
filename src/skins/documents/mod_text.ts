import { isRecord } from '../../core/text'
import { docOf, type ModDocument, nameIn, type SchemaEntry } from './document'
import { _skinImportApply, _skinModFile } from './skin_document'
import { _specImportApply, _specModFile } from './spectrum_document'

// The way to an AI and back: a task text for the clipboard, and the one line that it answers with.

export type GuideKind = 'skin' | 'spec'

const PREFIX = 'qz-dj-mod:'
const FENCE = '```'

const taskText = (
  what: string,
  compact: object,
) => `【QiravoDJ Mod 制作任务】我在用 QiravoDJ 音乐播放器。下面是它的${what}制作文档（JSON），里面有配置规则（schema）和当前配置（config），请据此为我做一个全新的${what} Mod。
第一步：先不要输出代码。先问我两三个问题，了解想要的效果（主题、颜色、形状、律动的快慢、明暗），等我回答。
第二步：严格按 schema 里的字段名、类型和范围生成新的 config，超出范围的值会被 App 拒绝；再在 name 里给它起个名字（24 字以内）。
最终交付：把完整 JSON 压缩成一行，以 ${PREFIX} 开头，不要换行，不要 Markdown 代码块，不要解释——我会原样粘贴回 App。

${JSON.stringify(compact)}`

/** Only what tells how a value may be. */
function compactEntry({ type, ...entry }: SchemaEntry) {
  const limits = ['min', 'max', 'step', 'options'].filter((name) => name in entry)
  return { type, ...Object.fromEntries(limits.map((name) => [name, entry[name]])) }
}

function compactOf({ mod, type, format_version, schema, config, docs }: ModDocument) {
  const entries = Object.entries(schema).map(([key, entry]) => [key, compactEntry(entry)])
  return {
    mod,
    type,
    format_version,
    schema: Object.fromEntries(entries),
    config,
    docs: docs.slice(0, 2),
  }
}

/** The making guide as a file, and the task for an AI as a text. */
export function _exportSkinDoc(kind: GuideKind) {
  const file = kind === 'spec' ? _specModFile() : _skinModFile()
  const compact = compactOf(file)
  return {
    file,
    fname: `QiravoDJ_${kind}制作文档_给AI看.json`,
    compact,
    clip: taskText(kind === 'spec' ? '频谱线' : '皮肤', compact),
  }
}

/** Reads an AI's answer, also inside a code fence or as base64. Throws what is wrong with it, for the user. */
export function _parseModText(raw: unknown): unknown {
  let text = String(raw ?? '').trim()
  // On the fence's own line may stand a language, or already the answer.
  if (text.startsWith(FENCE)) text = text.slice(FENCE.length).replace(/^(?!qz-dj-mod:)[a-z]*\s*/i, '')
  if (text.endsWith(FENCE)) text = text.slice(0, -FENCE.length).trimEnd()
  if (text.slice(0, PREFIX.length).toLowerCase() === PREFIX) text = text.slice(PREFIX.length).trimStart()
  try {
    return JSON.parse(text)
  } catch {}
  try {
    const bytes = Uint8Array.from(atob(text), (char) => char.charCodeAt(0))
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  } catch {
    throw new Error(`看不出是有效代码：请粘贴 AI 返回的 ${PREFIX} 开头整段内容`)
  }
}

/** A look that came as text: its name, and what stores and wears it. Throws what is wrong with it, for the user. */
export function readModText(raw: string) {
  const value = _parseModText(raw)
  const isWave = isRecord(value) && value.type === 'spec'
  const doc = docOf(value, isWave ? 'spec' : 'skin')
  return { name: nameIn(doc), isWave, take: () => (isWave ? _specImportApply(doc) : _skinImportApply(doc)) }
}

/** Takes over what the user has pasted, or chosen as a file. */
export const importModText = (raw: string) => readModText(raw).take()
