import type { KvEvent } from '@lumivane/core/channels';
import type { Send } from '../adapter/index.ts';
import { LIVE_TAIL, tailOf } from '../output/index.ts';

export interface CoalesceOpts {
  ms?: number;
  /** How much live output a `tool_out` keeps. */
  tail?: number;
  setTimer?(run: () => void, ms: number): unknown;
  clearTimer?(handle: unknown): void;
}

type Piece = Extract<KvEvent, { type: 'delta' | 'thinking_delta' | 'plan_delta' | 'tool_out' }>;

const isPiece = (event: KvEvent): event is Piece =>
  event.type === 'delta' || event.type === 'thinking_delta' || event.type === 'plan_delta' || event.type === 'tool_out';

const ownerOf = (piece: Piece) => (piece.type === 'plan_delta' || piece.type === 'tool_out' ? piece.id : piece.itemId);

/** Joins runs of streamed pieces and hands them on at a fixed rate. Any other event leaves at once, after them. */
export function createCoalescer(emit: Send, options: CoalesceOpts = {}) {
  const { ms = 80, tail = LIVE_TAIL, setTimer = setTimeout } = options;
  const { clearTimer = (handle) => clearTimeout(handle as NodeJS.Timeout) } = options;
  let batch: { pieces: Piece[]; timer: unknown } | undefined;

  function take(): Piece[] {
    const taken = batch;
    batch = undefined;
    if (taken) clearTimer(taken.timer);
    return taken?.pieces ?? [];
  }

  function flush(): void {
    for (const piece of take()) emit(piece.type === 'tool_out' ? { ...piece, text: tailOf(piece.text, tail) } : piece);
  }

  function push(event: KvEvent): void {
    if (!isPiece(event)) {
      flush();
      emit(event);
      return;
    }
    batch ??= { pieces: [], timer: setTimer(flush, ms) };
    const last = batch.pieces.at(-1);
    if (last?.type !== event.type || ownerOf(last) !== ownerOf(event)) {
      batch.pieces.push({ ...event });
      return;
    }
    last.text += event.text;
    // Cutting only at twice the length keeps the work per piece constant.
    if (last.type === 'tool_out' && last.text.length > 2 * tail) last.text = tailOf(last.text, tail);
  }

  return { push, flush, dispose: (): void => void take() };
}
