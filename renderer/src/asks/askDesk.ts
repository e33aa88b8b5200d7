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
  /** The answer that waits for words, in the place where it was chosen. */
  writing: { askId: string; number: number; isOnSheet: boolean } | undefined;
  /** What one sees in full on the open sheet. */
  onSheet: ReadonlySet<string>;
  /** What the person goes to read, until they are there. */
  toRead: string | undefined;
}

/** The answers of an ask in some place where one sees them. */
interface ShownAnswers {
  surface: 'sheet' | SmallSurface;
  since: number;
  /** A dialog or a menu lies on them just now. */
  isCovered: () => boolean;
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
    toRead: undefined,
  });
  private readonly bySource = new Map<string, readonly Ask[]>();
  private readonly answersShown = new Map<string, ReadonlySet<ShownAnswers>>();
  private screen: string | undefined;
  private turnedTo: string | undefined;
  private inFront = { since: 0, isSurprise: false };

  constructor(private readonly deps: AskDeskDeps) {}

  /** Everything that one source asks now. What it leaves out has been settled. */
  offer(source: string, asks: readonly Ask[]): void {
    this.bySource.set(source, asks);
    this.arrange();
  }

  placeChanged(): void {
    this.arrange();
  }

  /** Until the returned function is called, the open screen is about this ask. */
  turnTo(askId: string): () => void {
    this.turnedTo = askId;
    this.arrange();
    return () => {
      if (this.turnedTo !== askId) return;
      this.turnedTo = undefined;
      this.arrange();
    };
  }

  /** Until the returned function is called, one sees the answers of this ask. */
  showAnswers(askId: string, surface: ShownAnswers['surface'], isCovered = () => false): () => void {
    const shown = { surface, since: this.deps.now(), isCovered };
    this.answersShown.set(askId, new Set(this.answersShown.get(askId)).add(shown));
    this.arrangeSheet();
    return () => {
      const others = [...(this.answersShown.get(askId) ?? [])].filter((other) => other !== shown);
      if (others.length > 0) this.answersShown.set(askId, new Set(others));
      else this.answersShown.delete(askId);
      this.arrangeSheet();
    };
  }

  /** True when the key belongs to the front ask, even if it cannot answer it now: nobody saw it yet. */
  pressKey(number: number): boolean {
    const { front } = this.state.get();
    if (!front?.answers[number - 1]) return false;
    const seen = [...(this.answersShown.get(front.id) ?? [])].filter(({ isCovered }) => !isCovered());
    const since = Math.max(this.inFront.since, Math.min(...seen.map((shown) => shown.since)));
    if (takesKeys(this.deps.now() - since, this.inFront.isSurprise)) this.choose(front, number);
    return true;
  }

  choose(ask: Ask, number: number): void {
    const answer = ask.answers[number - 1];
    if (!answer) return;
    if (answer.isConsent && !this.isReadable(ask)) this.read(ask);
    else if (answer.words) {
      this.arrange({ writing: { askId: ask.id, number, isOnSheet: this.state.get().onSheet.has(ask.id) } });
    } else if (ask.isMultiple) this.pick(ask, number);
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

  /** Leads to where all of it stands. */
  read(ask: Ask): void {
    this.arrange({ toRead: ask.id });
    this.deps.goTo(placeToRead(ask));
  }

  hasArrivedAt(askId: string): void {
    if (this.state.get().toRead === askId) this.arrange({ toRead: undefined });
  }

  stopWriting(): void {
    this.arrange({ writing: undefined });
  }

  /** Answers whether the reply has arrived. */
  async send(ask: Ask, reply: AskReply): Promise<boolean> {
    const text = reply.numbers.map((number) => ask.answers[number - 1]?.given ?? reply.words).join(', ');
    this.settle(ask, { kind: 'given', text });
    try {
      await ask.reply(reply);
      if (reply.numbers.some((number) => ask.answers[number - 1]?.leavesOpen)) this.reopen(ask);
      return true;
    } catch (error) {
      this.settle(ask, { kind: 'refused', reason: reasonOf(error) });
      return false;
    }
  }

  openNext(): void {
    const { waiting, front, onSheet } = this.state.get();
    const next = nextToOpen(waiting, front?.id, onSheet);
    if (next) this.read(next);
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

  private reopen({ id }: Ask): void {
    const outcomes = new Map(this.state.get().outcomes);
    outcomes.delete(id);
    this.arrange({ outcomes });
  }

  private arrangeSheet(): void {
    const isOnSheet = ([, places]: [string, ReadonlySet<ShownAnswers>]) =>
      [...places].some(({ surface }) => surface === 'sheet');
    const ids = [...this.answersShown].filter(isOnSheet).map(([id]) => id);
    const { onSheet } = this.state.get();
    if (ids.length !== onSheet.size || ids.some((id) => !onSheet.has(id))) {
      this.arrange({ onSheet: new Set(ids) });
    }
  }

  private arrange(change: Partial<AskState> = {}): void {
    const state = { ...this.state.get(), ...change };
    const asks = [...this.bySource.values()].flat().sort(byAge);
    const waiting = asks.filter(({ id }) => state.outcomes.get(id)?.kind !== 'given');

    const place = this.deps.openPlace();
    const openScreen = place && screenOf(place);
    const hasArrived = openScreen !== this.screen;
    const before = this.state.get().front;
    const { turnedTo: turnedToId } = this;
    const front = chooseFront({ waiting, openScreen, turnedToId, frontId: before?.id, hasArrived });
    if (front?.id !== before?.id) {
      const isSurprise = !hasArrived && !turnedToId && waiting.some(({ id }) => id === before?.id);
      this.inFront = { since: this.deps.now(), isSurprise };
    }
    this.screen = openScreen;
    this.state.set({ ...state, asks, waiting, front });
  }
}
