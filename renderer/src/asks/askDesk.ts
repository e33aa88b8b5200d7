import { reasonOf } from '../data/answers';
import { Value } from '../data/store';
import { type Place, screenOf } from '../frame/place';
import { type Ask, type AskReply, placeToRead } from './ask';
import { byAge, chooseFront, fitsIn, nextToOpen, type SmallSurface, takesKeys } from './frontAsk';

/** An answer counts as given at once. If the application does not take it, the ask is back with the reason. */
export type Outcome = { kind: 'given'; text: string } | { kind: 'refused'; reason: string };

export interface AskState {
  /** All that is asked, oldest first; also what was answered and not yet withdrawn by whoever asked. */
  asks: readonly Ask[];
  waiting: readonly Ask[];
  front: Ask | undefined;
  outcomes: ReadonlyMap<string, Outcome>;
  /** The answers picked so far, of asks that take several. */
  picked: ReadonlyMap<string, readonly number[]>;
  /** The answer that waits for words. */
  writing: { askId: string; number: number } | undefined;
  /** What the open sheet shows in full. */
  onSheet: ReadonlySet<string>;
}

interface AskDeskDeps {
  openPlace: () => Place | undefined;
  goTo: (place: Place) => void;
  /** Where asks are shown besides the sheet: in the rail, or in one line while it is hidden. */
  smallSurface: () => SmallSurface;
  now: () => number;
}

/** All that waits for the person, whoever asks, and the one ask that the answer keys belong to. */
export class AskDesk {
  readonly state = new Value<AskState>({
    asks: [],
    waiting: [],
    front: undefined,
    outcomes: new Map(),
    picked: new Map(),
    writing: undefined,
    onSheet: new Set(),
  });
  private readonly bySource = new Map<string, readonly Ask[]>();
  /** Since when the answers of each ask stand on the screen, and how often. */
  private readonly answersShown = new Map<string, { since: number; times: number }>();
  private screen: string | undefined;
  private frontSince = 0;

  constructor(private readonly deps: AskDeskDeps) {}

  /** Everything that one source asks now. What it leaves out has been settled. */
  offer(source: string, asks: readonly Ask[]): void {
    this.bySource.set(source, asks);
    this.arrange();
  }

  placeChanged(): void {
    this.arrange();
  }

  /** The person has turned to this ask, so the answer keys are its own. */
  bringToFront(askId: string): void {
    const front = this.state.get().waiting.find(({ id }) => id === askId);
    if (front) this.arrange({ front });
  }

  /** Until the returned function is called, the open sheet shows this ask in full. */
  showOnSheet(askId: string): () => void {
    this.arrange({ onSheet: new Set(this.state.get().onSheet).add(askId) });
    return () => {
      const onSheet = new Set(this.state.get().onSheet);
      onSheet.delete(askId);
      this.arrange({ onSheet });
    };
  }

  /** Until the returned function is called, the answers of this ask stand on the screen. */
  showAnswers(askId: string): () => void {
    const shown = this.answersShown.get(askId) ?? { since: this.deps.now(), times: 0 };
    this.answersShown.set(askId, shown);
    shown.times += 1;
    return () => {
      shown.times -= 1;
      if (shown.times === 0) this.answersShown.delete(askId);
    };
  }

  /** True when the key belongs to the front ask, even if it came too early to answer it. */
  pressKey(number: number): boolean {
    const { front } = this.state.get();
    if (!front?.answers[number - 1]) return false;
    const shownSince = this.answersShown.get(front.id)?.since ?? Number.POSITIVE_INFINITY;
    if (takesKeys(Math.max(this.frontSince, shownSince), this.deps.now())) this.choose(front, number);
    return true;
  }

  choose(ask: Ask, number: number): void {
    const answer = ask.answers[number - 1];
    if (!answer) return;
    if (answer.isConsent && !this.isReadable(ask)) this.deps.goTo(placeToRead(ask));
    else if (answer.words) this.arrange({ writing: { askId: ask.id, number } });
    else if (ask.isMultiple) this.pick(ask, number);
    else void this.send(ask, { numbers: [number] });
  }

  /** Sends what was picked for the front ask. True when there was something. */
  confirm(): boolean {
    const { front, picked } = this.state.get();
    const numbers = (front && picked.get(front.id)) ?? [];
    if (!front || numbers.length === 0) return false;
    void this.send(front, { numbers });
    return true;
  }

  /** Whether its whole subject stands on the screen. */
  isReadable(ask: Ask): boolean {
    return this.state.get().onSheet.has(ask.id) || fitsIn(this.deps.smallSurface(), ask.subject);
  }

  stopWriting(): void {
    this.arrange({ writing: undefined });
  }

  async send(ask: Ask, reply: AskReply): Promise<void> {
    const text = reply.numbers.map((number) => ask.answers[number - 1]?.given).join(', ');
    this.settle(ask, { kind: 'given', text });
    try {
      await ask.reply(reply);
    } catch (error) {
      this.settle(ask, { kind: 'refused', reason: reasonOf(error) });
    }
  }

  openNext(): void {
    const { waiting, front, onSheet } = this.state.get();
    const next = nextToOpen(waiting, front?.id, onSheet);
    if (next) this.deps.goTo(placeToRead(next));
  }

  private pick(ask: Ask, number: number): void {
    const picked = new Map(this.state.get().picked);
    const numbers = new Set(picked.get(ask.id));
    if (!numbers.delete(number)) numbers.add(number);
    this.arrange({
      picked: picked.set(
        ask.id,
        [...numbers].sort((first, second) => first - second),
      ),
    });
  }

  private settle(ask: Ask, outcome: Outcome): void {
    this.arrange({ outcomes: new Map(this.state.get().outcomes).set(ask.id, outcome), writing: undefined });
  }

  private arrange(change: Partial<AskState> = {}): void {
    const state = { ...this.state.get(), ...change };
    const asks = [...this.bySource.values()].flat().sort(byAge);
    const waiting = asks.filter(({ id }) => state.outcomes.get(id)?.kind !== 'given');

    const place = this.deps.openPlace();
    const openScreen = place && screenOf(place);
    const hasArrived = openScreen !== this.screen;
    const front = chooseFront({ waiting, openScreen, frontId: state.front?.id, hasArrived });
    if (front?.id !== this.state.get().front?.id) this.frontSince = this.deps.now();
    this.screen = openScreen;
    this.state.set({ ...state, asks, waiting, front });
  }
}
