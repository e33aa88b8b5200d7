import { endsText } from '../../../../shared/streamParser';
import { isRecord } from '../../../../shared/utils/isRecord';
import { isJSONMessage } from './sessionOutput';

/** One picture of a screen. */
const FRAME_MS = 16;
/** An agent may think or write for minutes, and those who do not read along have to see that it lives. */
const SIGN_OF_LIFE_MS = 5000;

/** A message that comes in pieces, before it comes whole. */
interface Stream<Sent> {
  source: string | undefined;
  /** When everybody last heard of the agent. */
  heardAt: number;
  /** What waits for the next picture, and its words. */
  next?: { output: Sent; text: string };
  /** What was sent of it, and the last piece of that. */
  sent: string;
  last?: Sent;
  /** The model has refused the agent, which asks again by itself. That can take hours. */
  refusal?: { output: Sent; at: number };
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

  /** What was sent of texts that have not come whole yet. */
  textsUnderWay(): { source: string; text: string }[] {
    return [...this.streams.values()].flatMap(({ source, sent }) =>
      source && sent ? { source, text: sent } : [],
    );
  }

  /** For somebody who begins to read along in the middle of a text, or while the agent waits for its model. */
  repeat(wanted: string): void {
    for (const { source, sent, last, refusal } of this.streams.values()) {
      if (source !== wanted) continue;
      if (refusal) this.write(sinceThen(refusal));
      if (!last) continue;
      const repeated = (event: object) => this.write({ ...last, data: { ...Object(last.data), event } });
      repeated({ type: 'content_block_start' });
      repeated({ type: 'content_block_delta', delta: { text: sent } });
    }
  }

  /** `source` is the chat or the run that it comes from. */
  take(source: string | undefined, output: Sent): void {
    const { data } = output;
    // The agents of a run's lanes write at the same time.
    const key = `${source} ${isRecord(data) && data.halvoran_spawn_key}`;
    const stream = this.streams.get(key) ?? { source, heardAt: Date.now(), sent: '' };
    stream.refusal = undefined;
    if (!isJSONMessage(data, 'stream_event')) {
      this.sendWords(stream);
      stream.heardAt = Date.now(); // a sub-agent may speak in between
      if (endsText(data)) this.streams.delete(key);
      // The next piece, whatever it is, shows that the model answers again.
      if (isJSONMessage(data, 'system', 'api_retry')) {
        this.streams.set(key, { source, heardAt: 0, sent: '', refusal: { output, at: Date.now() } });
      }
      return this.send(output);
    }
    this.streams.set(key, stream);
    if (Date.now() - stream.heardAt >= SIGN_OF_LIFE_MS) {
      stream.heardAt = Date.now();
      this.send({ ...output, data: { ...data, event: {} } });
    }
    const { event, delta, begins } = readPiece(data);
    if (typeof delta?.text === 'string') {
      const text = `${stream.next?.text ?? ''}${delta.text}`;
      const joined = { ...data, event: { ...event, delta: { ...delta, text } } };
      stream.next = { output: { ...output, data: joined }, text };
      if (!stream.isPausing) this.draw(stream);
    } else if (begins === 'text' || (begins && stream.last)) {
      // Whatever begins after a text that has not come whole takes its place: the model was asked again.
      this.sendWords(stream);
      Object.assign(stream, { sent: '', last: undefined });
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
    if (!next) return;
    stream.next = undefined;
    stream.sent += next.text;
    stream.last = next.output;
    this.write(next.output);
  }
}

/** The agent has waited for a part of the time already. */
function sinceThen<Sent extends { data: unknown }>({ output, at }: { output: Sent; at: number }): Sent {
  const data = Object(output.data);
  const delayMs = Number(data.retry_delay_ms) || 0;
  return { ...output, data: { ...data, retry_delay_ms: Math.max(0, delayMs - (Date.now() - at)) } };
}

/** Nobody reads the pieces of sub-agents, of thoughts and of tool calls. */
function readPiece({ event, parent_tool_use_id }: Record<string, unknown>) {
  if (!isRecord(event) || parent_tool_use_id) return {};
  const { type, delta, content_block: block } = event;
  const kind = isRecord(block) ? String(block.type) : 'text';
  const begins = type === 'content_block_start' ? kind : undefined;
  return { event, delta: isRecord(delta) ? delta : undefined, begins };
}
