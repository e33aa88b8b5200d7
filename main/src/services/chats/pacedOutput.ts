import { isRecord } from '../../../../shared/utils/isRecord';
import { isJSONMessage } from './sessionOutput';

/** One picture of a screen. */
const FRAME_MS = 16;
/** An agent may think or write for minutes, and those who do not read along have to see that it lives. */
const SIGN_OF_LIFE_MS = 5000;

/** A message that comes in pieces, before it comes whole. */
interface Stream<Sent> {
  /** When everybody last heard of the agent. */
  heardAt: number;
  /** What waits for the next picture, and its words. */
  next?: { output: Sent; text: string };
  isPausing?: boolean;
}

/**
 * Sends on what agents put out, and the words that they are writing no faster than a screen can draw them: the first
 * ones of a message at once, later ones together with those of the same picture. Other pieces of messages stay here.
 */
export class PacedOutput<Sent extends { data: unknown }> {
  private readonly streams = new Map<string, Stream<Sent>>();

  /** Whoever reads along also gets `write`, everybody else only hears now and then that there is something. */
  constructor(
    private readonly send: (output: Sent) => void,
    private readonly write = send,
  ) {}

  /** `source` is the chat or the run that it comes from. */
  take(source: string | undefined, output: Sent): void {
    const { data } = output;
    // The agents of a run's lanes write at the same time.
    const key = `${source} ${isRecord(data) && data.halvoran_spawn_key}`;
    const stream = this.streams.get(key) ?? { heardAt: Date.now() };
    if (!isJSONMessage(data, 'stream_event')) {
      this.sendWords(stream);
      this.streams.delete(key);
      // The next piece, whatever it is, shows that the model answers again.
      if (isJSONMessage(data, 'system', 'api_retry')) this.streams.set(key, { heardAt: 0 });
      return this.send(output);
    }
    this.streams.set(key, stream);
    if (Date.now() - stream.heardAt >= SIGN_OF_LIFE_MS) {
      stream.heardAt = Date.now();
      this.send({ ...output, data: { ...data, event: {} } });
    }
    const { event, delta, isBeginning } = readPiece(data);
    if (typeof delta?.text === 'string') {
      const text = `${stream.next?.text ?? ''}${delta.text}`;
      const joined = { ...data, event: { ...event, delta: { ...delta, text } } };
      stream.next = { output: { ...output, data: joined }, text };
      if (!stream.isPausing) this.draw(stream);
    } else if (isBeginning) {
      this.sendWords(stream);
      this.write(output);
    }
  }

  private draw(stream: Stream<Sent>): void {
    stream.isPausing = stream.next !== undefined;
    if (!stream.isPausing) return;
    this.sendWords(stream);
    setTimeout(() => this.draw(stream), FRAME_MS);
  }

  private sendWords(stream: Stream<Sent>): void {
    const { next } = stream;
    stream.next = undefined;
    if (next) this.write(next.output);
  }
}

/** Nobody reads the pieces of sub-agents, of thoughts and of tool calls. */
function readPiece({ event, parent_tool_use_id }: Record<string, unknown>) {
  if (!isRecord(event) || parent_tool_use_id) return {};
  const { type, delta, content_block: block } = event;
  const isBeginning = type === 'content_block_start' && (!isRecord(block) || block.type === 'text');
  return { event, delta: isRecord(delta) ? delta : undefined, isBeginning };
}
