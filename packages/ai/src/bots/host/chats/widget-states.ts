/*
 * Keeps the state and height that a widget in a chat reports. A valid change waits in
 * `host.widgets` under its chat and widget, and each further one cancels the timer before it and
 * starts anew. Once 800 ms pass without another, a single line with the latest values goes to the
 * chat.
 */
import { isRecord } from '@lumivane/core/formats';
import { chatOf, type VaultState } from '../engine.ts';
import { HostError, idOf, numberOf, type Params, textOf } from '../params.ts';
import { emitLine } from './chat-log.ts';

const STATE = 20_000;
const HEIGHT = 4000;
/** Changes of one widget within it become one line. */
const GATHER = 800;

export interface WidgetChange {
  state?: Params;
  h?: number;
  cancel(): void;
}

export function keepWidgetState(library: VaultState, params: Params): void {
  const { chat } = chatOf(library, idOf(params.chatId));
  const id = textOf(params.id, 40);
  if (!/^w_[A-Za-z0-9]{1,16}$/.test(id)) throw new HostError('invalid', 'id');
  const height = numberOf(params.h);
  if (params.state !== undefined && !isRecord(params.state)) throw new HostError('invalid', 'state');
  if (params.state === undefined && height === undefined) throw new HostError('invalid');
  if (JSON.stringify(params.state ?? {}).length > STATE) throw new HostError('invalid', 'state');

  const { widgets, ports } = library.host;
  const key = `${chat.id}#${id}`;
  const old = widgets.get(key);
  // Only after all checks, so a refused call leaves the waiting change as it was.
  old?.cancel();
  // What this call leaves out comes from the waiting change. A state at 0 ms and a height of 300.4
  // at 500 ms become one line at 1300 ms, with that state and a height of 300.
  const state = isRecord(params.state) ? params.state : old?.state;
  const h = height === undefined ? old?.h : Math.min(HEIGHT, Math.max(0, Math.round(height)));
  const change = { ...(state && { state }), ...(h !== undefined && { h }) };
  const cancel = ports.clock.after(GATHER, () => {
    widgets.delete(key);
    // If the library is no longer active by then, the change is dropped.
    if (library.active) void emitLine(library, chat.botId, chat.id, { t: 'widget_state', id, ...change });
  });
  widgets.set(key, { ...change, cancel });
}
