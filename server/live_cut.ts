import {
  EncodedAudioPacketSource,
  type EncodedPacket,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  Input,
  MATROSKA,
  Mp4OutputFormat,
  NullTarget,
  Output,
  ReadableStreamSource,
  WEBM,
  WebMOutputFormat,
} from 'mediabunny'

/** What of the past a reader of the stream may hold, bytes: it only ever goes forward. */
const CACHE = 8 << 20
/** A piece is at least this long, s; the next one begins at the key frame that follows. */
const PIECE = 0.3
/** And all until then stays in memory, bytes. */
const LONGEST = 32 << 20

export interface Cutter {
  /** The next bytes of the recording, cut anywhere. */
  write(bytes: Uint8Array): void
  end(): void
}

interface Listener {
  /** What a viewer's decoder gets first, and its type. */
  head(bytes: Buffer, type: string): void
  /** Begins with a key frame. */
  piece(bytes: Buffer): void
  /** Nobody can read on: the recording is broken. */
  broken(error: unknown): void
}

/** Takes a browser's recording as it grows and cuts it into pieces from which playing can start. Nothing is encoded
 *  anew. Browsers don't play H.264 out of WebM, so that goes into MP4. */
export function cutStream(listener: Listener): Cutter {
  let feed: ReadableStreamDefaultController<Uint8Array> | null = null
  const bytes = new ReadableStream<Uint8Array>({
    start(controller) {
      feed = controller
    },
  })
  /** Bytes since the last piece. */
  let since = 0
  const input = new Input({
    formats: [WEBM, MATROSKA],
    source: new ReadableStreamSource(bytes, { maxCacheSize: CACHE, handleUnhandledError: () => {} }),
  })
  const fail = (error: unknown) => feed && listener.broken(error)
  const piece = (bytes: Buffer) => {
    since = 0
    listener.piece(bytes)
  }
  copy(input, { ...listener, piece }).catch(fail)
  return {
    write(part) {
      if (since > LONGEST) return fail(new Error('no key frame'))
      since += part.length
      feed?.enqueue(part)
    },
    end() {
      const open = feed
      feed = null
      open?.close()
      input.dispose()
    },
  }
}

async function copy(input: Input, { head, piece }: Listener) {
  const [video, audio] = [await input.getPrimaryVideoTrack(), await input.getPrimaryAudioTrack()]
  const codec = await video?.getCodec()
  if (!video || !codec) throw new Error('no picture')

  let parts: Uint8Array[] = []
  const take = () => {
    const all = Buffer.concat(parts)
    parts = []
    return all
  }
  const keep = (bytes: Uint8Array) => void parts.push(bytes.slice())
  const first = async () => head(take(), await output.getMimeType())
  const next = (bytes: Uint8Array) => {
    keep(bytes)
    piece(take())
  }
  const output = new Output({
    format:
      codec === 'avc'
        ? new Mp4OutputFormat({
            fastStart: 'fragmented',
            minimumFragmentDuration: PIECE,
            onFtyp: keep,
            onMoov(bytes) {
              keep(bytes)
              void first()
            },
            onMoof: keep,
            onMdat: next,
          })
        : new WebMOutputFormat({
            appendOnly: true,
            minimumClusterDuration: PIECE,
            onEbmlHeader: keep,
            onSegmentHeader(bytes) {
              keep(bytes)
              void first()
            },
            onCluster: next,
          }),
    target: new NullTarget(),
  })

  const ways: (() => Promise<void>)[] = []
  const picture = new EncodedVideoPacketSource(codec)
  output.addVideoTrack(picture)
  const decoderConfig = (await video.getDecoderConfig()) ?? undefined
  ways.push(() => pump(new EncodedPacketSink(video), (packet) => picture.add(packet, { decoderConfig })))

  const sound = await audio?.getCodec()
  if (audio && sound) {
    const source = new EncodedAudioPacketSource(sound)
    output.addAudioTrack(source)
    const decoderConfig = (await audio.getDecoderConfig()) ?? undefined
    ways.push(() => pump(new EncodedPacketSink(audio), (packet) => source.add(packet, { decoderConfig })))
  }
  await output.start()
  await Promise.all(ways.map((way) => way()))
}

/** The least time between two packets, s. */
const STEP = 0.001

/** A busy browser gives two packets the same time. An MP4 would then count all that follows too long, until the sound is
 *  minutes away from the picture. */
async function pump(sink: EncodedPacketSink, add: (packet: EncodedPacket) => Promise<void>) {
  let next = Number.NEGATIVE_INFINITY
  for await (const packet of sink.packets()) {
    const timestamp = Math.max(packet.timestamp, next)
    next = timestamp + STEP
    await add(packet.clone({ timestamp }))
  }
}
