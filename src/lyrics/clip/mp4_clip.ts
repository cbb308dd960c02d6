/*
 * Cuts a stretch of AAC sound out of an MP4 file. One walk over the top-level boxes serves the
 * whole job: it stops at `moov`, which gives the track, its timescale and the AAC parameters, and
 * then goes on from there in search of fragments. If a `moof` follows, the samples come from the
 * fragments, otherwise from the tables inside `moov`. Either way the result is a list of file
 * offsets and sizes in playing order, which the last step reads and wraps. Seconds are turned into
 * timescale units once, before either search.
 */
import { _mp4Children, _mp4Desc, _mp4Find, _mp4Four, type Mp4Box } from './mp4_boxes'
import { type Clip, type ClipSource, joinBytes, readBytes, viewOf, windowed } from './source'

// Takes the AAC samples of a stretch out of an MP4 file, plain or in fragments, and puts an ADTS header before each: a
// stream that needs no container. Nothing is decoded, and only the index and those samples are read.

const MOOV_MAX = 64 * 1024 ** 2
const FRAGMENTS_MAX = 50_000

/** A sample's place in the file. */
interface Sample {
  /**
   * Counted from the start of the file, not of a box or chunk, so that both searches can feed
   * `adts`.
   */
  at: number
  size: number
}

interface Track {
  /** The `moov` box in memory. */
  moov: Uint8Array
  /**
   * 0 when there is no `tkhd`; fragments are then taken without comparing track numbers.
   */
  id: number
  timescale: number
  table: Mp4Box[]
}

export async function _plMp4Clip(source: ClipSource, a: number, b: number): Promise<Clip> {
  const boxes = topBoxes(source)
  const place = await next(boxes, 'moov')
  if (!place) throw new Error('M4A 缺少 moov 索引，无法裁剪')
  // Checked before the read, since the whole box is held in memory.
  if (place.size > MOOV_MAX) throw new Error('M4A 索引过大（>64MB），无法处理')
  const track = audioTrack(await readBytes(source, place.at, place.at + place.size))
  const config = aacConfig(track)
  const from = Math.max(0, a) * track.timescale
  const to = b * track.timescale
  // The order matters: the walk already stands behind `moov`, and `??` falls back to the tables on
  // null alone. Fragments without a fitting sample give an empty list, which ends in the error
  // below.
  const samples = (await fragmentSamples(boxes, track.id, from, to)) ?? tableSamples(track, from, to)
  if (!samples.length) throw new Error('裁剪定位失败')
  return { data: await adts(source, samples, config), b }
}

/** The boxes of the file itself. Only their headers are read, and small boxes with them. */
async function* topBoxes(source: ClipSource) {
  const read = windowed(source, 4096)
  let at = 0
  while (at + 8 <= source.size) {
    const head = await read(at, 16)
    if (head.length < 8) return
    const view = viewOf(head)
    let size = view.getUint32(0)
    if (size === 1 && head.length === 16) size = Number(view.getBigUint64(8))
    else if (size === 0) size = source.size - at
    if (size < 8) return
    // `bytes` must be called before the next box is asked for: it uses the shared `at`, which
    // moves on when the walk resumes.
    yield { type: _mp4Four(head, 4), at, size, bytes: () => read(at, size) }
    at += size
  }
}
type TopBoxes = ReturnType<typeof topBoxes>

/**
 * Boxes passed over are gone for later calls. The walk is advanced by hand because leaving a `for
 * await` loop early would close it.
 */
async function next(boxes: TopBoxes, type: string) {
  for (;;) {
    const { value, done } = await boxes.next()
    if (done || value.type === type) return value
  }
}

function inside(b: Uint8Array, box: Mp4Box | undefined) {
  // An absent box counts as empty, so a broken chain ends in an empty table and the later lookups
  // report what is lacking.
  return box ? _mp4Children(b, box.s, box.e) : []
}

function audioTrack(moov: Uint8Array): Track {
  const view = viewOf(moov)
  // The buffer begins with the box's own header, hence 8.
  for (const trak of _mp4Children(moov, 8, moov.length).filter(({ t }) => t === 'trak')) {
    const boxes = inside(moov, trak)
    const media = inside(moov, _mp4Find(boxes, 'mdia'))
    const handler = _mp4Find(media, 'hdlr')
    const header = _mp4Find(media, 'mdhd')
    if (!handler || !header || _mp4Four(moov, handler.s + 8) !== 'soun') continue
    const name = _mp4Find(boxes, 'tkhd')
    // Version 1 boxes store two 8-byte times before these numbers, version 0 two 4-byte ones: 4 +
    // 16 = 20 against 4 + 8 = 12.
    return {
      moov,
      id: name ? view.getUint32(name.s + (moov[name.s] === 1 ? 20 : 12)) : 0,
      timescale: view.getUint32(header.s + (moov[header.s] === 1 ? 20 : 12)),
      table: inside(moov, _mp4Find(inside(moov, _mp4Find(media, 'minf')), 'stbl')),
    }
  }
  throw new Error('M4A 中找不到音轨')
}

/** The first bytes of the ADTS header: kind of AAC, sample rate and channels. */
function aacConfig({ moov, table }: Track): [number, number, number] {
  const descriptions = _mp4Find(table, 'stsd')
  if (!descriptions) throw new Error('M4A 缺少音频参数，建议转 mp3')
  const esds = _mp4Children(moov, descriptions.s + 8, descriptions.e)
    .filter(({ t }) => t === 'mp4a')
    .map(({ s, e }) => _mp4Find(_mp4Children(moov, s + 28, e), 'esds'))
    .filter((box) => box)
    .at(-1)
  if (!esds) throw new Error('该 M4A 非 AAC 编码（可能是 ALAC），建议转 mp3')

  const within = ({ s, e }: { s: number; e: number }, tag: number) => {
    const at = moov.subarray(s, e).indexOf(tag)
    // An empty range on failure lets the next search fail too, down to the check for undefined.
    return at < 0 ? { s: e, e } : _mp4Desc(moov, s + at, e)
  }
  const stream = _mp4Desc(moov, esds.s + 4, esds.e)
  const { s, e } = within(within(stream, 4), 5)
  const [first, second] = moov.subarray(s, e)
  if (first === undefined || second === undefined) throw new Error('无法读取 AAC 配置，建议转 mp3')
  // Five bits of kind, four of rate index, four of channels. The bytes 0x12 0x10 give kind 2,
  // index 4 (44100 Hz) and 2 channels.
  return [first >> 3, ((first & 7) << 1) | (second >> 7), (second & 0x78) >> 3]
}

function tableSamples({ moov, table }: Track, from: number, to: number): Sample[] {
  const view = viewOf(moov)
  const payload = (type: string) => {
    const box = _mp4Find(table, type)
    if (!box) throw new Error(`M4A 缺少 ${type}，无法裁剪`)
    return box.s
  }
  const wide = _mp4Find(table, 'co64')
  const offsets = (wide ?? _mp4Find(table, 'stco'))?.s
  if (offsets === undefined) throw new Error('M4A 缺少数据索引，无法裁剪')
  const [durations, runs, sizes] = [payload('stts'), payload('stsc'), payload('stsz')]
  const chunkCount = view.getUint32(offsets + 4)
  const chunkAt = (i: number) =>
    wide ? Number(view.getBigUint64(offsets + 8 + 8 * i)) : view.getUint32(offsets + 8 + 4 * i)
  const sameSize = view.getUint32(sizes + 4)
  const count = view.getUint32(sizes + 8)
  // A common size other than 0 stands for every sample; otherwise each has its own entry.
  const sizeOf = (i: number) => sameSize || view.getUint32(sizes + 12 + 4 * i)

  function sampleAt(time: number) {
    let before = 0
    let passed = 0
    for (let i = 0; i < view.getUint32(durations + 4); i++) {
      const many = view.getUint32(durations + 8 + 8 * i)
      const each = view.getUint32(durations + 12 + 8 * i)
      // With 1024 units a sample, time 441000 falls into sample 430. An entry with `each` of 0
      // never gets here, so nothing is divided by zero.
      if (time < passed + many * each) return before + Math.floor((time - passed) / each)
      before += many
      passed += many * each
    }
    // Past the end this is the number of samples, so a start out there yields an empty list.
    return before
  }
  const first = sampleAt(from)
  // Exclusive, and one more than the sample that holds `to`, so that this one is kept whole.
  const end = Math.min(count, Math.max(first, sampleAt(to)) + 1)

  const found: Sample[] = []
  const runCount = view.getUint32(runs + 4)
  let run = 0
  let sample = 0
  for (let chunk = 0; chunk < chunkCount && sample < end; chunk++) {
    // Runs say from which chunk on, counted from 1, so many samples lie in each.
    while (run + 1 < runCount && view.getUint32(runs + 8 + 12 * (run + 1)) <= chunk + 1) run++
    const chunkEnd = sample + view.getUint32(runs + 12 + 12 * run)
    // Chunks wholly before the stretch are skipped without adding up sizes.
    if (chunkEnd <= first) {
      sample = chunkEnd
      continue
    }
    let at = chunkAt(chunk)
    // Earlier samples of the chunk are walked as well, because their sizes lead to the place of
    // the first wanted one.
    for (; sample < Math.min(chunkEnd, end); sample++) {
      const size = sizeOf(sample)
      if (sample >= first) found.push({ at, size })
      at += size
    }
  }
  return found
}

/** Null when the file has no fragments. They are read in order, up to the end of the stretch. */
async function fragmentSamples(boxes: TopBoxes, track: number, from: number, to: number) {
  let found: Sample[] | null = null
  for (let count = 0; ; count++) {
    const box = await next(boxes, 'moof')
    if (!box) return found
    if (count === FRAGMENTS_MAX) throw new Error('分片数量异常，无法处理')
    // From the first `moof` on the result is a list, even if it stays empty.
    found ??= []
    const moof = await box.bytes()
    for (const traf of _mp4Children(moof, 8, moof.length).filter(({ t }) => t === 'traf')) {
      const run = fragmentRun(moof, inside(moof, traf), box.at)
      if (track && run.track !== track) continue
      let time = run.time
      for (const sample of run.samples) {
        if (time >= to) return found
        // A sample that began earlier but reaches into the stretch is kept. An empty one is
        // dropped, yet its duration still counts.
        if (time + sample.duration > from && sample.size) found.push(sample)
        time += sample.duration
      }
    }
  }
}

/** Takes one field after another of a box whose flags tell which of them are there. */
function fields(moof: Uint8Array, start: number, flags: number) {
  // Calls must follow the order of the fields in the box. An absent field does not move `at`, but
  // a present one does, so unneeded fields have to be taken too.
  const view = viewOf(moof)
  let at = start
  return (flag: number, isWide = false) => {
    if (!(flags & flag)) return undefined
    at += isWide ? 8 : 4
    return isWide ? Number(view.getBigUint64(at - 8)) : view.getUint32(at - 4)
  }
}

function fragmentRun(moof: Uint8Array, boxes: Mp4Box[], moofAt: number) {
  const view = viewOf(moof)
  const header = _mp4Find(boxes, 'tfhd')
  if (!header) throw new Error('M4A 分片缺少 tfhd，无法裁剪')
  // The top byte is the version.
  const flagsOf = ({ s }: Mp4Box) => view.getUint32(s) & 0xffffff
  const common = fields(moof, header.s + 8, flagsOf(header))
  const base = common(1, true) ?? moofAt
  common(2)
  const usualDuration = common(8) ?? 0
  const usualSize = common(0x10) ?? 0

  const decodeTime = _mp4Find(boxes, 'tfdt')
  const time = !decodeTime
    ? 0
    : moof[decodeTime.s] === 1
      ? Number(view.getBigUint64(decodeTime.s + 4))
      : view.getUint32(decodeTime.s + 4)

  const samples: (Sample & { duration: number })[] = []
  // Kept across runs: one without an offset of its own goes on where the last ended.
  let at = base
  for (const trun of boxes.filter(({ t }) => t === 'trun')) {
    const next = fields(moof, trun.s + 8, flagsOf(trun))
    const offset = next(1)
    // The offset is signed: `| 0` turns 0xfffffff8 into -8.
    if (offset !== undefined) at = base + (offset | 0)
    next(4)
    for (let left = view.getUint32(trun.s + 4); left > 0; left--) {
      const duration = next(0x100) ?? usualDuration
      const size = next(0x200) ?? usualSize
      next(0x400)
      next(0x800)
      samples.push({ at, size, duration })
      at += size
    }
  }
  return { track: view.getUint32(header.s + 4), time, samples }
}

/** The samples with a header before each. What lies together is read together. */
async function adts(source: ClipSource, samples: Sample[], [kind, rate, channels]: [number, number, number]) {
  const parts: Uint8Array[] = []
  let i = 0
  while (i < samples.length) {
    const start = (samples[i] as Sample).at
    let end = start
    const together: Sample[] = []
    // The first test is true by construction, so each round takes at least one sample and the
    // outer loop ends.
    for (; samples[i]?.at === end; i++) {
      const sample = samples[i] as Sample
      together.push(sample)
      end += sample.size
    }
    const bytes = await readBytes(source, start, end)
    for (const { at, size } of together) {
      // The length in the header includes its own 7 bytes and is spread over three of them. A
      // sample of 300 bytes gives 307: 0, then 38, then 3 in the top bits. The byte array drops
      // the higher bits of `length >> 3`, which the byte before already holds.
      const length = size + 7
      parts.push(
        Uint8Array.of(
          0xff,
          0xf1,
          ((Math.max(0, kind - 1) & 3) << 6) | (rate << 2) | (channels >> 2),
          ((channels & 3) << 6) | (length >> 11),
          length >> 3,
          ((length & 7) << 5) | 0x1f,
          0xfc,
        ),
        bytes.subarray(at - start, at - start + size),
      )
    }
  }
  return joinBytes(parts)
}
