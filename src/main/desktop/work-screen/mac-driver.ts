/*
 * Turns the calls of a screen driver into questions to the helper process. Probing pings it,
 * opening creates a display in it, and closing destroys that display and stops it. These share the
 * flag isActive, so that a probe stops the helper only when it was not running before and no open
 * has claimed it.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { workScreenName } from '@lumivane/ai/desktop';
import type { ScreenDriver } from '../ports.ts';
import type { MacScreen } from './mac-helper.ts';

const MOST_LOOKS = 15;
const LOOK_PAUSE = 200;

/** The work screen of a Mac. Its helper runs only while there is a use for it. */
export function macDriver(helper: MacScreen): ScreenDriver {
  let isActive = false;

  return {
    async probe() {
      const wasRunning = helper.running();
      try {
        const { api } = await helper.ping();
        return { supported: api };
      } catch (error) {
        return { supported: false, error: (error as Error).message };
      } finally {
        if (!wasRunning && !isActive) void helper.stop();
      }
    },

    async open({ name, width, height, hidpi }, displays) {
      isActive = true;
      // Clears the crash count, so that a helper which has crashed twice can be launched for this
      // screen.
      helper.reset();
      const made = await helper.create({ name: workScreenName(name), width, height, hidpi }).catch((error) => {
        isActive = false;
        throw error;
      });
      const id = String(made.displayId);
      // Up to 15 looks with 200 ms after each, about three seconds. A listing that fails counts as
      // empty, and without a match the helper's own bounds are used.
      for (let look = 0; look < MOST_LOOKS; look += 1) {
        const listed = (await displays().catch(() => [])).find((display) => display.id === id);
        // Windows are moved by these coordinates.
        if (listed) return { id, bounds: listed.bounds, scale: listed.scale ?? made.scale };
        await sleep(LOOK_PAUSE);
      }
      return { id, bounds: made.bounds, scale: made.scale };
    },

    async close(id) {
      try {
        await helper.destroy(Number(id));
      } finally {
        isActive = false;
        await helper.stop();
      }
    },

    onGone(gone) {
      helper.on((event) => {
        if (event !== 'exit') return;
        isActive = false;
        gone();
      });
    },

    windowAt: helper.windowAt,
  };
}
