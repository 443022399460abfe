/*
 * Checks how calls to a page end, with windows that record the ids of the calls sent to them. A
 * test answers by passing such an id to complete, or ends the call through its signal, a window
 * event or pageLoaded.
 */
import { EventEmitter } from 'node:events';
import { expect, it } from 'vitest';
import { type CallWindow, createPageCalls } from './calls.ts';

function fakeWindow(id: number) {
  const events = new EventEmitter();
  const sent: number[] = [];
  const window: CallWindow = {
    id,
    isDestroyed: () => false,
    send: (_channel, _sid, call) => void sent.push(call as number),
    // Returns the remover that a call uses when it ends, so leftover listeners show in the
    // emitter.
    on(event, listener) {
      events.on(event, listener as () => void);
      return () => void events.off(event, listener as () => void);
    },
  };
  return { window, events, sent };
}

it.each(['stop', 'closed', 'crashed', 'reload'])('ends a waiting call at %s, and no other', async (ending) => {
  const calls = createPageCalls();
  const [one, other, turn] = [fakeWindow(1), fakeWindow(2), new AbortController()];
  const waiting = calls.runInRenderer(one.window, 'a', 'app_state', {}, turn.signal);
  const unaffected = calls.runInRenderer(other.window, 'b', 'app_state', {});
  if (ending === 'stop') turn.abort();
  else if (ending === 'reload') calls.pageLoaded(1);
  else one.events.emit(ending);

  // The first reply finds its call already gone. The second comes from page 1 for a call that page
  // 2 was asked, so it must not settle it.
  calls.complete(1, one.sent[0]!, { ok: true, text: 'late' });
  calls.complete(1, other.sent[0]!, { ok: true, text: 'not asked' });
  calls.complete(2, other.sent[0]!, { ok: true, text: 'other' });
  await expect(waiting).rejects.toThrow(ending === 'stop' ? /已停止|Stopped/ : /重新载入|reloaded/);
  expect(await unaffected).toEqual({ ok: true, text: 'other' });
  // A failed call and an answered one must both take their listeners off the window.
  expect([...one.events.eventNames(), ...other.events.eventNames()]).toEqual([]);
});

it('sends nothing for a turn that is stopped or a window that is gone', async () => {
  const { runInRenderer } = createPageCalls();
  const { window, sent } = fakeWindow(1);
  await expect(runInRenderer(window, 'a', 'app_undo', {}, AbortSignal.abort())).rejects.toThrow();
  await expect(runInRenderer({ ...window, isDestroyed: () => true }, 'a', 'app_undo', {})).rejects.toThrow();
  expect(sent).toEqual([]);
});
