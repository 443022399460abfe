import { afterEach, expect, test, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { connectMarkdown, mdToHtml } from './index.ts';

afterEach(() => document.body.replaceChildren());

test('headings, notes and code of a text answer clicks until it is let go', async () => {
  const writeText = vi.fn(async () => {});
  Object.defineProperty(navigator, 'clipboard', { value: { writeText }, configurable: true });
  const shown = vi.fn();
  // A function of its own rather than an arrow, since `this` must be the heading that is scrolled
  // to.
  Element.prototype.scrollIntoView = function scroll() {
    shown(this.textContent);
  };
  const showToast = vi.fn();
  // With no sets and no cards in the vault, the link to Missing finds nothing and must end in a
  // message.
  useAppStore.setState({
    showToast,
    vault: { sets: new Map(), known: { allCards: () => [] }, read: async () => {} } as never,
  });
  const root = document.createElement('div');
  document.body.append(root);
  root.innerHTML = mdToHtml('[go](#b-二-c) [[#B “二” c|go]] [[Missing]]\n\n## B “二” c\n\n```js\nlet a = 1;\n```');
  const letGo = connectMarkdown(root, { set: 's' });
  const click = (selector: string) => root.querySelector<HTMLElement>(selector)?.click();

  click('a[href]');
  click('.wikilink[href]');
  click('.wikilink[data-target]');
  click('.md-pre-copy');
  // Both links reach the same heading, one by its hyphenated name and one by its written title.
  expect(shown.mock.calls).toEqual([['B “二” c'], ['B “二” c']]);
  await vi.waitFor(() => expect(showToast).toHaveBeenCalledWith(expect.stringContaining('Missing')));
  // The line break that ends the block isn't copied.
  expect(writeText).toHaveBeenCalledExactlyOnceWith('let a = 1;');
  await vi.waitFor(() => expect(root.querySelector('.md-pre-copy.done')).not.toBeNull());
  await vi.waitFor(() => expect(root.querySelector('.hljs-keyword')?.textContent).toBe('let'));

  letGo();
  // The first message has been waited for above, so a count of 1 shows that this click went
  // unanswered.
  click('.wikilink[data-target]');
  expect(showToast).toHaveBeenCalledTimes(1);
});

test('a picture that can’t be shown says so, outside the text, until it loads after all', async () => {
  useAppStore.setState({ vault: { readAsset: async () => null } as never });
  const root = document.createElement('div');
  root.innerHTML = mdToHtml('![plan](assets/gone.png) ![](https://a.example/b.png)');
  connectMarkdown(root, { set: 's', webImages: true });
  const notes = () => [...root.querySelectorAll<HTMLElement>('.broken')].map(({ dataset }) => dataset.note);
  // The library picture never gets a src, so the event goes to the one from the web.
  const hear = (event: string) => root.querySelector('img[src]')?.dispatchEvent(new Event(event));

  // The alternative text follows the dot; the second picture has none, so its note below ends
  // without one.
  await vi.waitFor(() => expect(notes()).toEqual(['图片无法显示 · plan']));
  hear('error');
  expect(notes()).toEqual(['图片无法显示 · plan', '图片无法显示']);
  hear('load');
  expect(notes()).toHaveLength(1);
  // The notes are in data attributes, so they add nothing to the text.
  expect(root.textContent?.trim()).toBe('');
});

test('pictures from the web wait for a click, unless the text is the user’s own', () => {
  const root = document.createElement('div');
  const show = (webImages?: boolean) => {
    root.innerHTML = mdToHtml('![](https://a.example/x.png?said=secret)');
    connectMarkdown(root, { webImages });
    // A picture that is held back has been replaced by a button, so none is found and the result
    // is undefined.
    return root.querySelector('img')?.src;
  };
  expect(show()).toBeUndefined();
  expect(show(true)).toBe('https://a.example/x.png?said=secret');
  show();
  // This click must come last: the address is remembered for the whole module, and later texts
  // would load it without asking.
  root.querySelector<HTMLElement>('[data-held]')?.click();
  expect(root.querySelector('img')?.src).toBe('https://a.example/x.png?said=secret');
});
