/*
 * Limits how many requests are spent on a model that ignores the form of the answers, using a fake
 * model put into the app's store.
 */
import { expect, it } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { translateItems } from './translate-items.ts';

// Forty items make five batches of eight. A model that is only usable for single texts costs those
// 5 requests and 40 more, hence 45.
it.each([
  ['gives up on a model that never keeps to the form', () => '<s>Nothing</s>', 0, 5],
  [
    'goes on with one that keeps to it for single texts',
    (prompt: string) => (/"2"/.test(prompt) ? '<s>' : 'Ja'),
    40,
    45,
  ],
])('%s', async (name, answer, usable, most) => {
  let requests = 0;
  const complete = async ({ prompt }: { prompt: string }) => {
    requests++;
    return answer(prompt);
  };
  useAppStore.setState({ platform: { ai: { complete } } as never });
  const items = Array.from({ length: 40 }, (_, at) => ({ id: `${at}`, text: `${name} ${at}` }));
  const results = await translateItems(items, 'de');
  expect(results.filter(({ text }) => text)).toHaveLength(usable);
  expect(requests).toBeLessThanOrEqual(most);
});
