/*
 * Tests the helpers around a widget's page: library detection, loop guards, message parsing, the
 * cap on running frames and the watch over silent ones. The first three are mostly tables of input
 * and expected output. The last two play a short story step by step, where each step builds on the
 * counts left by the one before. The frames in them are plain objects that record their own
 * eviction or stop.
 */
import { parse } from 'acorn';
import { expect, it, onTestFinished, vi } from 'vitest';
import { detectWidgetLibs } from './libraries.ts';
import { guardScriptLoops, injectLoopGuard } from './loop-guard.ts';
import { parseHostMessage } from './messages.ts';
import { recoveryDelay, WidgetRunLimiter, watchFrame } from './running.ts';

// A library's name in prose finds nothing. A use in code does, even with odd spacing, and so does
// a script's address.
it.each([
  ['<p>A chart of d3 and katex</p>', []],
  ['new  Chart (context); d3 . select("a")', ['chart', 'd3']],
  ['<script src="https://cdn.test/chart.umd.min.js"></script><script src="https://cdn.test/d3@7">', ['chart', 'd3']],
  ['KaTeX.renderToString("a")', ['katex']],
  ['renderMathInElement(document.body)', ['katex', 'katex-auto']],
])('finds the libraries of %s', (html, libraries) => expect(detectWidgetLibs(html)).toEqual(libraries));

// G marks where a guard is expected. The `await` row passes only through the second parse as a
// module, and the last row does not parse, so it stays as it is.
it.each([
  ['while(a){b}', 'while(a){Gb}'],
  ['for(;;)for(a of b)c;d', 'for(;;){Gfor(a of b){Gc;}}d'],
  ['do a();while(b)', 'do {Ga();}while(b)'],
  ['await a;for(k in b){}', 'await a;for(k in b){G}'],
  ['"while(a){}"', '"while(a){}"'],
  ['while(a){', 'while(a){'],
])('guards %s', (source, guarded) => {
  expect(guardScriptLoops(source, parse, false)).toBe(guarded.replaceAll('G', '__gwLoopGuard();'));
});

it('guards only what runs', async () => {
  // A script of another type is data, so the HTML must come back unchanged, without the tags that
  // a parsed document would add.
  const data = '<script type="text/template">while(a){}</script>';
  expect(await injectLoopGuard(data)).toBe(data);
  // The type is trimmed and lowercased only for the comparison; the attribute keeps its spaces and
  // capital. `toContain` allows for the html and head tags around it.
  expect(await injectLoopGuard(`${data}<script type=" Module ">while(a){}</script>`)).toContain(
    `${data}<script type=" Module ">while(a){__gwLoopGuard();}`,
  );
});

// In the state rows `{"a":""}` takes 8 characters, so 8184 more make 8192, which still passes, and
// 8185 are one too many.
it.each([
  [{ t: 'hello', nonce: '' }, { t: 'hello' }],
  [{ t: 'ready', nonce: 'other' }, undefined],
  [{ t: 'init' }, undefined],
  [{ t: 'height', h: -5 }, undefined],
  [{ t: 'height', h: { toString: 1, valueOf: 1 } }, undefined],
  [
    { t: 'height', h: '99.2' },
    { t: 'height', h: 100 },
  ],
  [
    { t: 'height', h: 5000 },
    { t: 'height', h: 1600 },
  ],
  [{ t: 'state', data: [] }, undefined],
  [{ t: 'state', data: { a: 1n } }, undefined],
  [{ t: 'state', data: { a: 'x'.repeat(8185) } }, undefined],
  [
    { t: 'state', data: { a: 'x'.repeat(8184) } },
    { t: 'state', data: { a: 'x'.repeat(8184) } },
  ],
  [{ t: 'prompt', text: ' ' }, undefined],
  [{ t: 'link', url: 'file:///etc/passwd' }, undefined],
  [{ t: 'link', url: 'notes' }, undefined],
  [
    { t: 'link', url: ' HTTPS://a.test' },
    { t: 'link', url: 'https://a.test/' },
  ],
  [
    { t: 'error', message: 'a\0\tb' },
    { t: 'error', message: 'a\tb' },
  ],
])('checks message %#', (message, accepted) => {
  // The row is spread after the nonce, so one that brings its own replaces the right one.
  expect(parseHostMessage({ nonce: 'n', ...message }, 'n')).toEqual(accepted);
});

it('evicts the frames that were out of view longest, and none that is in view', () => {
  const evicted: string[] = [];
  const limiter = new WidgetRunLimiter(() => 2);
  // The entries stand in the order of the letters in 'acbde', so c was seen at 9 and b at 5.
  const [a, c, b, d, e] = [0, 9, 5, 0, 0].map((seen, at) => ({
    visible: true,
    seen,
    evict: () => evicted.push('acbde'[at]!),
  }));
  // All three are visible, so the third claim evicts none although the cap is 2.
  for (const entry of [a, c, b]) limiter.claim(entry!);
  expect(limiter.size).toBe(3);
  b!.visible = c!.visible = false;
  // Claiming d makes four, a surplus of two: b goes before c, as it was seen earlier. Claiming e
  // makes three again, but a and d are in view, so the size stays above the cap.
  for (const entry of [d, e]) limiter.claim(entry!);
  expect([evicted, limiter.size]).toEqual([['b', 'c'], 3]);
});

it('stops a silent frame alone while others answer, and all when none does', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const answering = new Set(['b', 'c']);
  const stopped: string[] = [];
  for (const name of 'abc') {
    const frame = {
      missedPings: 0,
      // The watch counts a ping before it sends it, so an answer given at once leaves the count at
      // zero.
      ping() {
        if (answering.has(name)) frame.missedPings = 0;
      },
      // `push` gives the new length, which is never zero, so `unwatch` always runs.
      stop: () => stopped.push(name) && unwatch(),
    };
    const unwatch = watchFrame(frame);
  }
  // Frame a has missed eight pings after eight seconds and is stopped at the ninth. The zero
  // counts of b and c show that the process is not stuck.
  vi.advanceTimersByTime(20_000);
  expect([stopped, recoveryDelay()]).toEqual([['a'], 0]);
  answering.delete('b');
  vi.advanceTimersByTime(3000);
  answering.delete('c');
  // At the ninth second of its silence b has missed eight pings and c five. No count is zero, so
  // both are stopped, c before its own limit.
  vi.advanceTimersByTime(6000);
  expect(stopped).toEqual(['a', 'b', 'c']);
  expect(recoveryDelay()).toBeGreaterThan(0);
});
