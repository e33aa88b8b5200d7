import type { Gate, RunGates } from './runGates';

/** What an agent waits for, from the moment it asks. */
export interface Ask<Request, Reply> extends Gate {
  request: Request;
  /** Stands before a person, with a row of its own. Until then it waits for its turn. */
  isOpen: boolean;
  release: (reply: Reply) => void;
  socketReply: (reply: Reply) => void;
}

/** Everything of one kind that agents wait for. */
export class AskBook<Request extends { id: string; runId: string }, Reply> {
  private readonly asks = new Map<string, Ask<Request, Reply>>();

  constructor(
    private readonly kind: Gate['kind'],
    private readonly gates: RunGates,
  ) {}

  /**
   * Resolves with the reply. When its turn comes, `open` stores the ask; it then counts as open, and `show` brings it
   * before a person, who may reply at once. While it waits, `settle` may find that nobody has to be asked any more.
   */
  enter(
    request: Request,
    socketReply: (reply: Reply) => void,
    source: string | undefined,
    open: (ask: Ask<Request, Reply>) => () => void,
    settle: () => Reply | undefined = () => undefined,
  ): Promise<Reply> {
    return new Promise((release, reject) => {
      const { kind } = this;
      const ask = { kind, runId: request.runId, source, request, isOpen: false, release, socketReply };
      this.asks.set(request.id, ask);
      const isWanted = () => {
        if (this.asks.get(ask.request.id) !== ask) return false;
        const reply = settle();
        if (reply === undefined) return true;
        this.remove(ask);
        release(reply);
        return false;
      };
      const admit = () => {
        const { id } = ask.request;
        const show = open(ask);
        this.asks.delete(id); // it may have taken over the id of an earlier one
        this.asks.set(ask.request.id, ask);
        ask.isOpen = true;
        this.gates.opened(ask);
        show();
      };
      this.gates.admit(ask, isWanted, admit).catch((error) => {
        this.remove(ask);
        reject(error);
      });
    });
  }

  /** Only what a person can see. */
  findOpen(id: string): Ask<Request, Reply> | undefined {
    const ask = this.asks.get(id);
    return ask?.isOpen ? ask : undefined;
  }

  openRequests(): Request[] {
    return [...this.asks.values()].filter(({ isOpen }) => isOpen).map(({ request }) => request);
  }

  /** Those of one agent, or of all agents of the run. */
  of(runId: string, source?: string): Ask<Request, Reply>[] {
    const isMeant = (ask: Gate) => ask.runId === runId && (source === undefined || ask.source === source);
    return [...this.asks.values()].filter(isMeant);
  }

  /** From here on nobody else can settle it, and others of the run get their turn. */
  remove(ask: Ask<Request, Reply>): void {
    this.asks.delete(ask.request.id);
    if (ask.isOpen) this.gates.closed(ask);
  }
}
