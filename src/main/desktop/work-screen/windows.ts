// Reads and moves windows through the outside tool.
import { setTimeout as sleep } from 'node:timers/promises';
import type { AdDisplay, AdRun, AdWindow } from '@lumivane/ai/desktop';
import type { Rect } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import type { Moved } from '../ports.ts';
import { liesIn } from '../rects.ts';
import { errOf } from '../tool/envelope.ts';

const TIMEOUT = 10_000;
const MARGIN = 24;
/** Every display of a Mac has its own menu bar, and every one of Windows its own taskbar. */
const MENU_BAR = 32;
const TASKBAR = 48;
/** A window that comes home shows at least so much of itself. */
const VISIBLE = 80;
const LANDING_LOOKS = 3;
const LANDING_PAUSE = 150;

export const mainOf = (displays: AdDisplay[]): AdDisplay | undefined =>
  displays.find(({ is_primary }) => is_primary) ?? displays[0];

const between = (least: number, value: number, most: number) => Math.max(least, Math.min(value, most));

function workArea({ x, y, width, height }: Rect, isMac: boolean): Rect {
  return {
    x: x + MARGIN,
    y: y + MARGIN + (isMac ? MENU_BAR : 0),
    width: width - 2 * MARGIN,
    height: height - 2 * MARGIN - (isMac ? MENU_BAR : TASKBAR),
  };
}

export function createWindows(run: AdRun, platform: string) {
  async function command(...args: string[]): Promise<unknown> {
    const answer = await run(args, { timeoutMs: TIMEOUT });
    if (answer.ok) return answer.data;
    throw errOf(answer);
  }

  async function list<Item>(what: string): Promise<Item[]> {
    const data = await command(what);
    if (Array.isArray(data)) return data;
    throw errOf({});
  }

  const windows = () => list<AdWindow>('list-windows');

  async function move(id: string, x: number, y: number): Promise<void> {
    // A negative number by itself would be taken for a flag.
    await command('move-window', '--window-id', id, `--x=${Math.round(x)}`, `--y=${Math.round(y)}`);
  }

  async function resize(id: string, width: number, height: number): Promise<void> {
    const size = ['--width', String(Math.round(width)), '--height', String(Math.round(height))];
    await command('resize-window', '--window-id', id, ...size);
  }

  const differs = (one: Pick<Rect, 'width' | 'height'>, other: Pick<Rect, 'width' | 'height'> | undefined) =>
    Math.round(one.width) !== Math.round(other?.width ?? 0) ||
    Math.round(one.height) !== Math.round(other?.height ?? 0);

  /** Centres it, smaller where it would not fit. */
  async function centre(id: string, now: Rect | undefined, size: Pick<Rect, 'width' | 'height'>, area: Rect) {
    const width = Math.min(size.width, area.width);
    const height = Math.min(size.height, area.height);
    if (differs({ width, height }, now)) await resize(id, width, height);
    await move(id, area.x + (area.width - width) / 2, area.y + (area.height - height) / 2);
  }

  return {
    windows,
    displays: () => list<AdDisplay>('list-displays'),
    move,

    /** Throws when the window has not arrived: some refuse, and so does every full screen. */
    async moveTo(screen: Rect, { id, bounds = { x: 0, y: 0, width: 0, height: 0 } }: AdWindow): Promise<void> {
      await centre(id, bounds, bounds, workArea(screen, platform === 'darwin'));
      for (let look = 0; look < LANDING_LOOKS; look += 1) {
        if (look > 0) await sleep(LANDING_PAUSE);
        const window = (await windows()).find((one) => one.id === id);
        if (liesIn(screen, window?.bounds)) return;
      }
      throw new Error(
        mt(
          '挪过去以后不在工作屏上（这个应用可能不让挪，或者是全屏的）',
          'It is not on the work screen after the move (the app may not allow it, or the window is full screen)',
        ),
      );
    },

    /** Back to where it stood, or to the middle of the main display when its own has gone. */
    async bringHome(window: AdWindow, { from }: Moved, displays: AdDisplay[], workScreen?: string): Promise<void> {
      const { id, bounds } = window;
      const home = displays.find((display) => display.id === from.display && display.id !== workScreen)?.bounds;
      if (!home) {
        const main = mainOf(displays);
        if (!main) throw errOf({});
        return centre(id, bounds, from, main.bounds);
      }
      const x = between(home.x - from.width + VISIBLE, home.x + from.x, home.x + home.width - VISIBLE);
      const y = between(home.y, home.y + from.y, home.y + home.height - VISIBLE);
      await move(id, x, y);
      if (differs(from, bounds)) await resize(id, from.width, from.height);
    },
  };
}

export type Windows = ReturnType<typeof createWindows>;
