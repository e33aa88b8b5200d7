/** Cuts what OMP writes into JSON values: one to a line, and a large one over several lines. */
import { isRecord } from '../../../../../../shared/utils/isRecord';

/** The longest line in either direction, in UTF-8 bytes. */
export const OMP_MAX_FRAME_BYTES = 1024 * 1024;
/** The longest value that may arrive in chunks. */
export const OMP_MAX_REASSEMBLED_FRAME_BYTES = 64 * 1024 * 1024;
/** How much of a value OMP puts into each chunk but the last. */
export const OMP_RPC_CHUNK_PAYLOAD_BYTES = 256 * 1024;
const MAX_CHUNK_COUNT = Math.ceil(OMP_MAX_REASSEMBLED_FRAME_BYTES / OMP_RPC_CHUNK_PAYLOAD_BYTES);

const NEWLINE = 0x0a;
const BASE64_PATTERN = /^(?:[A-Za-z0-9+/]{4})*(?:[A-Za-z0-9+/]{2}==|[A-Za-z0-9+/]{3}=)?$/;

/** What OMP writes cannot be cut into values any more. */
export class OmpFrameError extends Error {
  override readonly name = 'OmpFrameError';
}

export interface OmpLineDecoderOptions {
  maxFrameBytes: number;
  /** The line is left out; tools that OMP starts sometimes write between its frames. */
  onUnparseableLine: (line: string, error: unknown) => void;
}

export class OmpLineDecoder {
  private pieces: Buffer[] = [];
  private heldBytes = 0;

  constructor(private readonly options: OmpLineDecoderOptions) {}

  /** The values of all lines that these bytes complete. */
  push(bytes: Buffer): unknown[] {
    const values: unknown[] = [];
    let start = 0;
    for (let end = bytes.indexOf(NEWLINE); end !== -1; end = bytes.indexOf(NEWLINE, start)) {
      this.hold(bytes.subarray(start, end));
      const line = this.end();
      try {
        values.push(JSON.parse(line));
      } catch (error) {
        this.options.onUnparseableLine(line, error);
      }
      start = end + 1;
    }
    this.hold(bytes.subarray(start));
    return values;
  }

  /** The line that was never finished. */
  end(): string {
    const line = Buffer.concat(this.pieces).toString();
    this.pieces = [];
    this.heldBytes = 0;
    return line;
  }

  private hold(piece: Buffer): void {
    this.heldBytes += piece.length;
    const { maxFrameBytes } = this.options;
    if (this.heldBytes > maxFrameBytes) {
      throw new OmpFrameError(`omp rpc line exceeds the ${maxFrameBytes}-byte frame limit`);
    }
    if (piece.length > 0) this.pieces.push(piece);
  }
}

interface Chunk {
  chunkId: string;
  index: number;
  count: number;
  byteLength: number;
  bytes: Buffer;
}

/** Joins the chunks of a large value. They follow each other, with nothing in between. */
export class OmpChunkReassembler {
  private run: Chunk[] = [];
  private runBytes = 0;

  /** The value itself, the one whose last chunk this is, or undefined while chunks are missing. */
  push(value: unknown): unknown {
    if (!isRecord(value) || value['type'] !== 'rpc_chunk') {
      if (this.run.length > 0) throw new OmpFrameError('omp rpc frame arrived between the chunks of another');
      return value;
    }
    const chunk = readChunk(value);
    this.check(chunk);
    this.run.push(chunk);
    this.runBytes += chunk.bytes.length;
    if (this.runBytes > chunk.byteLength) throw new OmpFrameError('omp rpc chunks hold more than announced');
    if (chunk.index < chunk.count - 1) return undefined;

    if (this.runBytes < chunk.byteLength) throw new OmpFrameError('omp rpc chunks hold less than announced');
    const text = Buffer.concat(this.run.map(({ bytes }) => bytes)).toString();
    this.reset();
    return parseFrame(text);
  }

  reset(): void {
    this.run = [];
    this.runBytes = 0;
  }

  private check({ chunkId, index, count, byteLength }: Chunk): void {
    const first = this.run[0];
    if (index !== this.run.length) throw new OmpFrameError('omp rpc chunk arrived out of order');
    if (!first) return;
    if (first.chunkId !== chunkId || first.count !== count || first.byteLength !== byteLength) {
      throw new OmpFrameError('omp rpc chunk belongs to another frame');
    }
  }
}

function readChunk({ chunkId, index, count, byteLength, data }: Record<string, unknown>): Chunk {
  if (
    typeof chunkId !== 'string' ||
    !isCount(index) ||
    !isCount(count) ||
    !isCount(byteLength) ||
    index >= count ||
    count > MAX_CHUNK_COUNT ||
    byteLength > OMP_MAX_REASSEMBLED_FRAME_BYTES
  ) {
    throw new OmpFrameError('omp rpc chunk is malformed');
  }
  return { chunkId, index, count, byteLength, bytes: decodeBase64(data) };
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

function parseFrame(text: string): Record<string, unknown> {
  let frame: unknown;
  try {
    frame = JSON.parse(text);
  } catch (cause) {
    throw new OmpFrameError('omp rpc chunks hold no JSON', { cause });
  }
  if (!isRecord(frame)) throw new OmpFrameError('omp rpc chunks hold no frame');
  return frame;
}

/** Node decodes whatever it is given, and would change the payload without a word. */
export function decodeBase64(data: unknown): Buffer {
  if (typeof data !== 'string' || data === '' || !BASE64_PATTERN.test(data)) {
    throw new OmpFrameError('OMP rpc chunk carried invalid base64 data');
  }
  const bytes = Buffer.from(data, 'base64');
  if (bytes.toString('base64') !== data) {
    throw new OmpFrameError('OMP rpc chunk carried non-canonical base64 data');
  }
  return bytes;
}
