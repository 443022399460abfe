import { afterEach, expect, test, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { connectMarkdown, mdToHtml } from './index.ts';

afterEach(() => document.body.replaceChildren());

test('headings, notes and code of a text answer clicks until it is let go', async () => {
  const writeText = vi.fn(async () => {});
  Object.defineProperty(navigator, 'clipboard', { value: { writeText }, configurable: true });
  const shown = vi.fn();
  Element.prototype.scrollIntoView = function scroll() {
    shown(this.textContent);
  };
  const showToast = vi.fn();
  useAppStore.setState({ showToast, vault: { sets: new Map() } as never });
  const root = document.createElement('div');
  document.body.append(root);
  root.innerHTML = mdToHtml('[go](#b-二-c) [[Missing]]\n\n## B “二” c\n\n```js\nlet a = 1;\n```');
  const letGo = connectMarkdown(root, { set: 's' });
  const click = (selector: string) => root.querySelector<HTMLElement>(selector)?.click();

  click('a[href]');
  click('.wikilink');
  click('.md-pre-copy');
  expect(shown).toHaveBeenCalledExactlyOnceWith('B “二” c');
  expect(showToast).toHaveBeenCalledWith(expect.stringContaining('Missing'));
  expect(writeText).toHaveBeenCalledExactlyOnceWith('let a = 1;');
  await vi.waitFor(() => expect(root.querySelector('.md-pre-copy.done')).not.toBeNull());
  await vi.waitFor(() => expect(root.querySelector('.hljs-keyword')?.textContent).toBe('let'));

  letGo();
  click('.wikilink');
  expect(showToast).toHaveBeenCalledTimes(1);
});
