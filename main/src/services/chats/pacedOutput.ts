import { isRecord } from '../../../../shared/utils/isRecord';
import { isJSONMessage } from './sessionOutput';

/** One picture of a screen. */
const FRAME_MS = 16;
/** An agent may think or write a file for minutes, and the page has to see that it lives. */
const SIGN_OF_LIFE_MS = 5000;

interface Output {
  panelId?: string;
  data: unknown;
}

/** A message that comes in pieces, before it comes whole. */
interface Stream<Sent> {
  sentAt: number;
  /** What waits for the next picture, and its words. */
  next?: { output: Sent; text: string };
  isPausing?: boolean;
}

/**
 * Sends on what agents put out, no faster than a screen can draw it. The first words of a message go at once, later
 * ones together with those of the same picture, and pieces that show no words stay here.
 */
export class PacedOutput<Sent extends Output> {
  private readonly streams = new Map<string, Stream<Sent>>();

  constructor(private readonly send: (output: Sent) => void) {}

  take(output: Sent): void {
    const { panelId, data } = output;
    // The agents of a run's lanes write at the same time.
    const key = `${panelId} ${isRecord(data) && data.halvoran_spawn_key}`;
    const stream = this.streams.get(key) ?? { sentAt: Date.now() };
    if (!isJSONMessage(data, 'stream_event')) {
      this.sendWords(stream);
      this.streams.delete(key);
      // The next piece, whatever it is, shows that the model answers again.
      if (isJSONMessage(data, 'system', 'api_retry')) this.streams.set(key, { sentAt: 0 });
      return this.send(output);
    }
    this.streams.set(key, stream);
    const { event, delta, isBeginning } = readPiece(data);
    if (typeof delta?.text === 'string') {
      const text = `${stream.next?.text ?? ''}${delta.text}`;
      const joined = { ...data, event: { ...event, delta: { ...delta, text } } };
      stream.next = { output: { ...output, data: joined }, text };
      if (!stream.isPausing) this.draw(stream);
    } else if (isBeginning || Date.now() - stream.sentAt >= SIGN_OF_LIFE_MS) {
      this.sendWords(stream);
      this.sendOf(stream, output);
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
    if (next) this.sendOf(stream, next.output);
  }

  private sendOf(stream: Stream<Sent>, output: Sent): void {
    stream.sentAt = Date.now();
    this.send(output);
  }
}

/** Nobody reads the pieces of sub-agents, of thoughts and of tool calls. */
function readPiece({ event, parent_tool_use_id }: Record<string, unknown>) {
  if (!isRecord(event) || parent_tool_use_id) return {};
  const { type, delta, content_block: block } = event;
  const isBeginning = type === 'content_block_start' && (!isRecord(block) || block.type === 'text');
  return { event, delta: isRecord(delta) ? delta : undefined, isBeginning };
}
