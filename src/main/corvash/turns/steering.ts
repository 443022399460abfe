// Messages that come while a request runs: into the running turn where the shell can take them, else into the queue.
import type { Send, SteerResult } from '../adapter/index.ts';
import { type Core, isStopped, type Live, type Queued } from './live.ts';
import { numbered } from './request.ts';
import { scanMessage } from './turn.ts';

export interface Steer extends Omit<Queued, 'src'> {
  sid: string;
  mode: 'steer' | 'followUp';
  send: Send;
}

const isCurrent = ({ chats }: Core, live: Live) => chats.running.get(live.opts.sid) === live && !isStopped(live);

/** After earlier interjections, before every follow-up. */
function queueAsSteer({ queue }: Live, item: Queued): void {
  const end = queue.findIndex(({ src }) => src !== 'steer');
  queue.splice(end < 0 ? queue.length : end, 0, { ...item, src: 'steer' });
}

/** False when the message has to wait for a turn of its own. */
async function steerIn(core: Core, live: Live, item: Queued, report: Send): Promise<boolean> {
  const { ctl, caps } = live;
  const { privacy } = core.deps;
  if (!ctl.steer || (caps?.steer !== 'native' && caps?.steer !== 'restart')) return false;

  const { id, text: raw } = item;
  const text = live.prep?.(raw) ?? raw;
  // A message that gets a turn of its own is reported there.
  const quiet = Boolean(privacy) || caps.steer === 'restart';
  const hits = scanMessage({ id, text, raw, src: 'steer' }, live.root, { send: report, quiet });
  if (privacy && hits.length > 0) return false;

  let isSettled = false;
  const settling = (action: () => void) => () => {
    if (isSettled || !isCurrent(core, live) || live.ctl !== ctl) return;
    isSettled = true;
    action();
  };
  const onInjected = settling(() => {
    live.opts.onPassed?.(id);
    report({ type: 'injected', id, steer: true });
  });
  const onLost = settling(() => queueAsSteer(live, item));

  let result: SteerResult = false;
  try {
    result = await ctl.steer(text, caps.steerAttachments === false ? undefined : item.images, onInjected, onLost);
  } catch {}
  if (result === true) onInjected();
  else if (result === 'restart' && isCurrent(core, live)) queueAsSteer(live, item);
  // An adapter that has given the message back already must not have it queued twice.
  return result !== false || isSettled;
}

/** False when the chat has no running request, or it ended while the shell was being handed the message. */
export async function steer(core: Core, { sid, mode, send, ...item }: Steer): Promise<boolean> {
  const live = core.chats.running.get(sid);
  if (!live || isStopped(live)) return false;
  const { queue } = live;
  const position = queue.findIndex(({ id }) => id === item.id);
  if (mode === 'followUp') {
    // A phone may send the same message again.
    if (position < 0) queue.push(item);
    return true;
  }

  const report: Send = (event) => {
    live.exit.flush();
    numbered(core, sid, send)(event);
  };
  // It keeps its place against the others, whichever of them leave during the wait.
  const behind = position < 0 ? [] : queue.slice(position + 1);
  if (position >= 0) queue.splice(position, 1);
  const isTaken = await steerIn(core, live, item, report);
  if (!isCurrent(core, live)) return false;
  if (isTaken) return true;

  const place = queue.findIndex((other) => behind.includes(other));
  queue.splice(place < 0 ? queue.length : place, 0, item);
  report({ type: 'steer_mode', id: item.id, mode: 'followUp' });
  return true;
}
