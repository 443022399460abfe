/** A turn whose events come to this window. The window keeps its messages, saves them and publishes them. */
export interface Turn {
  stopped: boolean;
  /** Between `done` and the end of the save. */
  ending: boolean;
  /** Events were missed from this user message on; the answers are completed from the model's history at the end. */
  missedFrom?: string;
  /** The model request that ended last, until a tool call takes its timing. */
  request?: { ms: number; ttft: number };
  thinkingSince?: number;
  /** How long cards have waited for the user since the last tool call ended. */
  userMs: number;
  /** The user kept its message from going to an outside shell. */
  withheld?: boolean;
  /** That message is to go to a local model instead. */
  routed?: boolean;
  ended: PromiseWithResolvers<void>;
}

export const turns = new Map<string, Turn>();

export const newTurn = (): Turn => ({ stopped: false, ending: false, userMs: 0, ended: Promise.withResolvers() });

export function beginTurn(key: string, missedFrom?: string): Turn {
  const turn = { ...newTurn(), missedFrom };
  turns.set(key, turn);
  return turn;
}

/** The turn that runs for this window, unless it is ending. */
export function liveTurn(key: string): Turn | undefined {
  const turn = turns.get(key);
  return turn?.ending ? undefined : turn;
}
