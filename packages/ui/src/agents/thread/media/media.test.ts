/*
 * Covers where local pictures may lie, how long file checks are remembered, the reuse of video
 * players and the fading of new text. The tests that need a platform put a small fake agent into
 * the app store. Since the checks are kept at module level, the paths asked for in one test stay
 * known to later ones.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import { localImagePath } from '../paths.ts';
import { enhanceChatMarkdown } from './enhance-markdown.ts';
import { markFreshText } from './fresh-text.ts';
import { fileExistsCached } from './project-files.ts';

const giveAgent = (agent: object) => useAppStore.setState({ platform: { agent } as never });

afterEach(() => vi.useRealTimers());

// Each row is root, reference and expected path. Dots and percent signs are resolved before the
// comparison, so `%2e%2e/a.png` is refused just as `../other/a.png` is, and `/site2` doesn't count
// as inside `/site`.
test.each([
  ['/site', 'shot.png?raw=1', '/site/shot.png'],
  ['/site/', './a%20b/../c%20d.PNG', '/site/c d.PNG'],
  ['c:\\site', 'C:\\site\\img\\a.png', 'C:/site/img/a.png'],
  ['/site', '/home/u/.codex/generated_images/a.png', '/home/u/.codex/generated_images/a.png'],
  ['/site', '/home/u/.codex/generated_images/../../secret.png', undefined],
  ['/site', '/site2/a.png', undefined],
  ['/site', '../other/a.png', undefined],
  ['/site', '%2e%2e/a.png', undefined],
  ['/site', 'FILE:///site/a.png', undefined],
  ['/site', 'notes.txt', undefined],
  ['', 'a.png', undefined],
])('in %s the picture %s lies at %s', (root, reference, path) => expect(localImagePath(root, reference)).toBe(path));

test('a missing file is asked for again after five seconds, a present one after a minute', async () => {
  vi.useFakeTimers();
  const fileInfo = vi.fn(async (path: string) => (path === '/there' ? { size: 1, mtime: 1 } : null));
  giveAgent({ fileInfo });
  // `/gone` is asked for twice at once, and the second request shares the first one's pending
  // answer.
  const check = () => Promise.all(['/there', '/gone', '/gone'].map(fileExistsCached));
  expect(await check()).toEqual([true, false, false]);
  for (const wait of [6000, 55_000]) {
    vi.advanceTimersByTime(wait);
    await check();
  }
  // At 0 s both files are asked for. At 6 s only `/gone` has expired; at 61 s `/there` is over its
  // minute and `/gone`, last asked at 6 s, over its five seconds.
  expect(fileInfo.mock.calls.flat()).toEqual(['/there', '/gone', '/gone', '/there', '/gone']);
});

test('a text that is drawn anew keeps its video player, and gets none for a file outside the project', () => {
  giveAgent({ fileUrl: (path: string) => `http://files.test${path}` });
  const videos = new Map<string, HTMLVideoElement>();
  const draw = () => {
    const places = ['a.mp4', 'a.mp4', '../b.mp4'].map((path) => `<span class="md-video" data-video="${path}"></span>`);
    // Replacing the markup disconnects the old players, which is what allows the next draw to take
    // one over.
    document.body.innerHTML = `<p>${places.join('')}</p>`;
    enhanceChatMarkdown([...document.body.children], '/site', videos);
    return [...document.querySelectorAll('video')];
  };
  const [before, after] = [draw(), draw()];
  // Two players for the two places of `a.mp4`, none for `../b.mp4`. Only the first is the same
  // element as before.
  expect(after).toHaveLength(2);
  expect(after[0]).toBe(before[0]);
});

test('fresh text fades from where it was, across elements', () => {
  document.body.innerHTML = '<p>old new<b>er</b></p>';
  const nodes = [document.querySelector('p')!.firstChild, document.querySelector('b')!.firstChild] as Text[];
  // At 1000 the pieces are 1000, 100 and 10 ms old, and the first is past the 240 ms fade. The
  // second node starts at offset 7, so the arrival at 8 cuts `er` after one letter, and the one at
  // 4 covers `new` and `e`.
  const arrivals = [0, 4, 8].map((at, index) => ({ at, t: [0, 900, 990][index]! }));
  markFreshText(nodes, arrivals, 1000);
  const marks = [...document.querySelectorAll<HTMLElement>('.fresh-text')];
  expect(marks.map((mark) => `${mark.textContent} ${mark.style.animationDelay}`)).toEqual([
    'new -100ms',
    'e -100ms',
    'r -10ms',
  ]);
  expect(document.body.textContent).toBe('old newer');
});
