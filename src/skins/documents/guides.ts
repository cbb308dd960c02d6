import { _SPEC_SYS_KEYS } from '../spectrum_forms'

// What an AI reads that makes a new look. The first two lines also go into the short task text: they must do alone.

const line = (value: unknown) => JSON.stringify(value)
const PREFIX = 'qz-dj-mod:'

const answer = (type: string, name: string, config: object) =>
  PREFIX + line({ mod: 'qz-dj', type, format_version: 2, name, config })

const PALETTES = ['rainbow', 'neon', 'fire', 'aurora', 'gold']
/** A document's groups take the place of the built-in ones, so the sliders that are used most come along. */
const WITH_PALETTE = [
  {
    g: '配色与线条',
    c: [
      ['palette', '配色', 'palette', PALETTES],
      ['lineWidth', '线条宽度', 'range', 0.5, 5, 0.1],
      ['glow', '辉光', 'range', 0, 3, 0.05],
      ['centerY', '中心位置', 'range', 0.3, 0.7, 0.01],
    ],
  },
]

const PULSE = {
  name: '心跳圆环',
  clear: null,
  layers: [
    {
      type: 'shape',
      kind: 'ring',
      base: { x: 0.5, y: 0.5, r: 0.2, width: 3, hue: 200, glow: 1 },
      bind: { r: { src: 'bass', in: [0, 1], out: [0.15, 0.35] } },
    },
  ],
}

const KALEIDOSCOPE = {
  v: 'kaleido',
  label: '万花筒',
  viz: {
    clear: null,
    layers: [
      {
        type: 'group',
        mirror: 8,
        base: { x: 0.5, y: 0.5 },
        bind: { rot: { src: 'mid', out: [0, 90] } },
        layers: [
          {
            type: 'shape',
            kind: 'line',
            base: { x: 0.2, y: 0.1, len: 0.3, width: 3, hue: 300 },
            bind: { len: { src: 'bass', out: [0.15, 0.45] } },
          },
          {
            type: 'shape',
            kind: 'circle',
            base: { x: 0.38, y: 0, r: 0.04, hue: 180 },
            bind: { r: { src: 'treble', out: [0.02, 0.09] } },
          },
        ],
      },
    ],
  },
}

const FLOW = [
  '使用流程一：用户在播放器里点「去制作」，把这份文件存到手机的下载目录，连同一句话发给 AI。',
  `使用流程二：AI 读完后先问用户想要什么效果，再做出 Mod，把整份文档压缩成一行、以 ${PREFIX} 开头返回；用户把这一行粘贴（或分享）回播放器，立刻生效。`,
]

export const SKIN_GUIDE: readonly string[] = [
  '用途：让任何 AI 看懂 QiravoDJ 的皮肤（背景与歌词的样子），并按用户的愿望做出一款新皮肤。',
  '制作规则：只改 config 里的值，不要的键可以省略。stars 星空、meteor 流星（true 或 false）；meteorSpeed 飞行速度 0~1；bgImg 背景图片，填人人都能打开的 HTTPS 地址，没有就留空；bgOp 图片透明度 0~1；lyColor 歌词颜色、lyActive 正在唱的一行的颜色（#RRGGBB）；lyOutline 歌词描边 0~1.5；lyStage 歌词竖直排在画面中央，此时 lyStageLines 是行数 3、5 或 7，lyStageMotion 是动效 0 柔滑 1 漂浮 2 玻璃 3 故障 4 花火；camBeat 镜头随鼓点推拉。',
  '1. mod、type、format_version 原样保留，name 换成新皮肤的名字（24 字以内），返回完整的 JSON。',
  '2. 只改 config 的值：颜色是合法的 CSS 颜色，图片是公开可访问的地址，开关是 true 或 false。',
  '3. meta 决定皮肤页有哪些分组和控件：g 是组名，c 是控件列表，每个控件写成 [键, 名称, 类型, 参数…]。类型有 bool、range（后面依次是最小值、最大值、步长）、text、color、photo；键只能用 schema 里有的。不想改控件就原样保留 meta。',
  '4. 不要增加别的字段；超出范围的数字会被收回到范围内。',
  ...FLOW,
  '渲染原理：',
  '· 背景有三层，从后到前：图片 bgImg（透明度 bgOp）、静态星空 stars、迎面飞来的流星 meteor。',
  '· 星空飞行的快慢只由 meteorSpeed 决定：0.1 很静，0.2 平常，0.5 以上很急。',
  '· 歌词以大字飞过画面：普通行用 lyColor，正在唱的一行用 lyActive，lyOutline 是让字在亮背景上也清楚的深色描边。lyStage 为 true 时，歌词改为竖直排在画面中央。',
  `示例：用户说「紫色调，流星雨」，可以回答 ${answer('skin', '紫夜流星', { meteor: true, meteorSpeed: 0.5, lyColor: '#c9b6ff', lyActive: '#ffffff', lyOutline: 1.2 })}`,
  '进阶·自带频谱动画：文档顶层可以加 specForms 列表，每项是 {"v": 英文代号, "label": 显示名, "viz": 场景}。导入后它们出现在「音浪样式」里，由用户点选。',
  'viz 是用纯 JSON 积木搭成的动画脚本，不写代码：{"clear": null, "layers": [图层…]}，最多 24 层，按顺序画。积木如下：',
  '· 图层 type：shape（图形，kind 为 circle、rect、ring、poly、star、line、path 之一）、image（图片，src 写地址）、3d（立体模型）、group（把 layers 里的子图层编成一组）。',
  '· group 的 mirror（2~24）把组内图形绕中心复制成万花筒；写 polar: {"r0": 内半径, "r1": 外半径} 时，子图层的 x 是圈上的位置（0~1 为一整圈），y 是从内到外（0~1）。',
  '· path 用 points: [[x, y], …] 画折线（中心为 0，向右向下为正，一般在 -1~1 之间），close: true 闭合；walk: {"n": 12, "speed": 0.08, "size": 0.02, "band": [0, 8]} 让 12 个光点随频谱沿线行走。',
  '· base 放固定值：x、y、r（半径）、len（线长）、width（线宽，像素）、hue（色相 0~360）、alpha（0~1）、rot（角度）、glow（光晕）。最外层的 x、y 是画面的 0~1，组内则从组的中心算起；长度都以画面短边为 1。bind 让它随音乐变化：{"r": {"src": "bass", "in": [0, 1], "out": [0.1, 0.3]}}，src 可以是 bass、mid、treble、level、gate，或 {"band": [起, 止]}（0~63，从低音到高音）。',
  '· 皮肤变量：src 写成 {"var": "meteorSpeed"} 就读取皮肤里这个键的当前值，meta 里有它的控件时，用户一拖滑块动画就跟着变。只能用 schema 里的数字键，别的名字读作 0。',
  '· group 本身也能 bind：x、y、rot、alpha、mirror。3d 图层的 model 可以是 robot、car、astronaut，一个场景只显示一个模型，大小用 base 里的 size。',
  `最小的万花筒场景，可以照着改：${line([KALEIDOSCOPE])}`,
]

export const SPECTRUM_GUIDE: readonly string[] = [
  '用途：让任何 AI 看懂 QiravoDJ 的频谱线怎样画出来，并按用户的愿望做出一款频谱 Mod。',
  `制作规则：只改 config 里的值，键名、类型和范围以 schema 为准；这些系统参数属于用户的设备，改了也不生效：${_SPEC_SYS_KEYS.join('、')}。想换配色，就把 palette 设为 ${PALETTES.join('、')} 之一，并在文档顶层加上 meta：${line(WITH_PALETTE)}。想要全新的图形，就把 shape 设为 "custom"，并在 viz 里写场景，例如 ${line(PULSE)}`,
  '1. mod（"qz-dj"）、type（"spec"）、format_version 原样保留，name 换成新 Mod 的名字（24 字以内），返回完整的 JSON。',
  '2. 只改 config 的值。meta 是控制台里的分组，可以改：g 是组名，c 是控件列表，控件写成 [键, 名称, "range", 最小值, 最大值, 步长, 单位] 或 [键, 名称, "select", 选项列表]。',
  '   超出范围的数字会被收回到范围内；除了 shape 和 viz，不要增加别的字段。',
  `3. 系统参数不能改也不能删：${_SPEC_SYS_KEYS.join('、')}。`,
  '   shape 属于 Mod：mirror（镜像波形）、bars（柱状）、ring（环形）是内置形态，custom 是由 viz 定义的场景。',
  ...FLOW,
  '渲染原理：',
  '· 画面上有三条波动的线，由 64 个频段的能量算出，低音在左，高音在右。',
  '· centerY 是线的中心高度（0 是顶，1 是底）；marginX 是左右留白，线的总宽是 1 − 2 × marginX；lineWidth 是粗细，glow 是光晕。',
  '· ampLow、ampMid、ampHigh 是低、中、高音最高能到多高，以屏幕高度为 1。',
  '· attack、release 是线条升起和落下的快慢：1 立刻跟上，0.05 拖着长尾。',
  '· 配色 palette 要在 meta 里有它的控件才会生效；帧率只有 30、45、60，FFT 窗口从 512 到 4096，都由用户决定。',
  '· gamma、tilt、runDecay、sens 和 gate 开头的键是声音到画面的换算和静音门，也是系统参数，AI 不要动。',
  '自定义场景 viz：',
  '· viz = {"name": 名字, "clear": null, "layers": [图层…]}，最多 24 层，按顺序画。clear 也可以是 [颜色, 不透明度]，每一帧先铺上这层底色。',
  '· 每个图层都有 type（shape、image、3d、group）、base（固定值）和 bind（随音乐变化的值）。base 里共有的键：x、y（画面的 0~1，0.5 居中）、rot（角度）、alpha（0~1）。blend 写在图层上，"lighter" 是发光叠加，"source-over" 是普通覆盖。',
  '· shape 图层：kind 为 circle（圆）、rect（方块）、ring（圆环）、poly（多边形，sides 是边数）、star（星形）、line（从原点向上的线，len 是长度）、path（points: [[x, y], …] 的折线）。base 里还有 r（半径，画面短边为 1）、width（线宽，像素）、hue（色相 0~360）、glow。',
  '· image 图层：src 是图片地址，base 里 w、h 是宽和高（画面短边为 1）。3d 图层：model 为 robot、car 或 astronaut，base 里 size 是大小；一个场景只显示一个模型。',
  '· group 图层：layers 里是子图层，x、y 从组的中心算起（画面短边为 1）；mirror（2~24）把它们绕中心复制成万花筒。',
  '· bind 把一个值接到音乐上：{"src": 来源, "in": [小, 大], "out": [小, 大], "curve": "lin"}。来源是 bass、mid、treble、level、gate（都是 0~1），或 {"band": [起, 止]}（0~63）；curve 还可以是 inv（反过来）、smooth（柔和）、pow（加上 "pow": 2 更突出强音）。',
  '· 能 bind 的键：x、y、rot、alpha、r、hue、len、w、h、size，以及 lw（线宽）。例如让转角跟着中音走："bind": {"rot": {"src": "mid", "out": [0, 120]}}。',
  '· 写了 viz，就要同时把 shape 设为 "custom"，并把 vizId 设为空文本，否则场景不会出现。',
  '· 不写 viz 时，shape 只能用内置形态 mirror、bars、ring；别的样式由用户在「音浪样式」里自己选。',
  '· vizId 是引擎自带场景的名字（如 ring-pulse），只有当前皮肤带着同名形态时才显示；要稳妥就自己写 viz。',
  `示例：用户说「线条粗一点，再靠边一点」，可以回答 ${answer('spec', '宽幅粗线', { lineWidth: 3.2, marginX: 0.01 })}`,
]
