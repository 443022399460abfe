import { expect, it, vi } from 'vitest';
import { createFrame } from './frame.ts';
import type { Page } from './page.ts';

const desktop = vi.hoisted(() => ({ isHidden: false, bounds: { left: 0, top: 0, width: 900, height: 700 } }));
vi.mock('./stage.ts', () => {
  const send = async () => ({ windowId: 1, bounds: { ...desktop.bounds, windowState: 'normal' } });
  const displays = [{ isPrimary: true, workArea: { left: 0, top: 0, width: 1920, height: 1080 } }];
  return { stage: Promise.resolve({ browser: { send }, helper: { evaluate: async () => displays } }) };
});
vi.mock('./conceal.ts', () => ({
  async concealWindow() {
    await new Promise((resolve) => setTimeout(resolve, 50));
    desktop.isHidden = true;
    return async () => {
      desktop.isHidden = false;
    };
  },
}));

it('shows a window that is wanted again while it still goes out of sight', async () => {
  const frame = createFrame(Promise.resolve({ id: 'page' } as Page), {} as never, vi.fn());
  await frame.look();
  const hidden = frame.hide();
  await Promise.all([frame.show(), hidden]);
  expect([desktop.isHidden, frame.isVisible()]).toEqual([false, true]);
});
