/*
 * Answers the quit dialogs by button number and counts the calls that reach the mocked runtime,
 * first from the tray's menu and then from the quitAsked event. Both tests share the module's
 * duties, so the second relies on the first having set its work back to none; otherwise a further
 * question would come up.
 */
import type { AppWindow, MenuItem } from '@lumivane/runtime';
import { expect, it, vi } from 'vitest';
import { provideDuties, registerBackground, startInBackground } from './index.ts';

const system = vi.hoisted(() => ({ menu: [] as MenuItem[], showMessage: vi.fn(), quit: vi.fn(), onApp: vi.fn() }));
vi.mock('@lumivane/runtime', async (original) => ({
  ...(await original<object>()),
  ...system,
  loginItem: () => false,
  createTray: async () => ({ setMenu: (menu: MenuItem[]) => Object.assign(system, { menu }) }),
}));

it("asks before the tray's Quit ends an answer or a program", async () => {
  let answering = 1;
  provideDuties({ answering: () => answering, programs: () => ['vim'] });
  startInBackground();
  await vi.waitUntil(() => system.menu.length > 0);
  const press = () => {
    const item = system.menu.at(-1)!;
    if ('click' in item) item.click?.();
  };

  // The first question stays open until resolve(0), so the second press falls into it and is
  // ignored.
  const { promise, resolve } = Promise.withResolvers<number>();
  system.showMessage.mockReturnValueOnce(promise).mockResolvedValueOnce(1);
  press();
  press();
  resolve(0);
  await promise;
  expect(system.showMessage.mock.calls).toEqual([
    [null, expect.objectContaining({ detail: '1 段对话还在回答\n终端里还在运行 vim' })],
  ]);
  // The guard against a second question is lifted only a moment after the answer, so the press is
  // repeated until one gets through.
  await vi.waitFor(() => {
    expect(system.quit).not.toHaveBeenCalled();
    press();
    expect(system.showMessage).toHaveBeenCalledTimes(2);
  });
  await vi.waitFor(() => expect(system.quit).toHaveBeenCalledOnce());

  answering = 0;
  provideDuties({ programs: () => [] });
  press();
  await vi.waitFor(() => expect(system.quit).toHaveBeenCalledTimes(2));
  expect(system.showMessage).toHaveBeenCalledTimes(2);
});

it('closes no other window before the user has said that all are meant', async () => {
  const asked = vi.fn();
  system.onApp.mockImplementation((event, listener) => event === 'quitAsked' && asked.mockImplementation(listener));
  registerBackground(() => {});
  const close = vi.fn();
  const window = { isVisible: () => true, close } as unknown as AppWindow;
  const answers = [];
  for (const answer of [0, 1, 2]) {
    system.quit.mockClear();
    close.mockClear();
    system.showMessage.mockResolvedValueOnce(answer);
    asked(window);
    // Lets quitByUser end before the next round, whose request it would ignore otherwise.
    await new Promise((resolve) => setTimeout(resolve, 20));
    answers.push([close.mock.calls.length, system.quit.mock.calls.length]);
  }
  expect(answers).toEqual([
    [0, 0],
    [1, 0],
    [0, 1],
  ]);
});
