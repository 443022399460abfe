import type { ChatTimer } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { patchSession, sessionOf } from '../chat/index.ts';
import type { PanelSource } from '../thread/index.ts';

/** Calls off the chat's wake-up and its loop. */
export const cancelTimer = (key: string): void => patchSession(key, { wake: undefined, loop: undefined });

export const nextTimeOf = ({ wake, loop }: ChatTimer): number | undefined =>
  wake && loop?.next ? Math.min(wake.at, loop.next) : (wake?.at ?? loop?.next);

/** A chat's loop, or else its wake-up, among the tasks beside it. */
export const timerPanelSource: PanelSource = {
  model(key) {
    const { wake, loop } = sessionOf(key);
    if (!wake && !loop) return undefined;
    const what = loop
      ? { id: 'loop', title: tx('循环任务'), detail: loop.prompt }
      : { id: 'wake', title: tx('定时唤醒'), detail: wake?.reason ?? wake?.prompt };
    const at = nextTimeOf({ wake, loop });
    return { tasks: [{ ...what, kind: 'timer', state: 'running', at, canStop: true, stop: () => cancelTimer(key) }] };
  },
  // The panel follows the sessions by itself.
  subscribe: () => () => {},
};
