/*
 * Runs the browser tools against in-memory screens with a fake `click`, and checks which judged
 * element a click receives and when the notice about outdated element numbers precedes a result.
 */
import { expect, it, vi } from 'vitest';
import type { PermAction } from '../../guard/index.ts';
import { createMemoryClock, createMemoryScreens } from '../in-memory/index.ts';
import { browserTools } from './browser.ts';

it('acts only on what was judged, and says when earlier element numbers no longer count', async () => {
  const page = { tab: 't1', url: 'https://shop.test/', title: 'Shop', text: 'The shop' };
  const click = vi.fn(async (..._: unknown[]) => page);
  const screens = createMemoryScreens({ click });
  const element = { name: 'Buy', url: page.url };
  const tools = browserTools({
    bot: 'b',
    screens: screens.provider,
    clock: createMemoryClock(),
    judged: (id) => (id === 'known' ? ({ seen: { element } } as unknown as PermAction) : undefined),
    use: () => screens.provider.open('b'),
  });
  const call = async (name: string, id: string) => {
    const { tool } = tools.find((one) => one.tool.name === name)!;
    const { content } = await tool.execute(id, { ref: 4 } as never);
    return content[0]?.type === 'text' ? content[0].text : '';
  };
  expect(await call('browser_click', 'known')).toBe('The shop');
  await call('browser_click', 'unknown');
  // The third argument of `click` is the judged element. An id that `judged` doesn't know must
  // arrive as null, not be left out.
  expect(click.mock.calls.map((args) => args[2])).toEqual([element, null]);

  const { control } = screens.get('b')!;
  await control.take({ device: 'local', client: 'wc:1' });
  await control.release();
  // The owner's turn in between changes the screen, so the first read has the notice on a line
  // above its text. The second read finds nothing new and gets the plain text.
  expect(await call('browser_read', 'a')).toMatch(/.+\nShop/);
  expect(await call('browser_read', 'b')).toBe('Shop');
});
