/*
 * The navigation rules run here against tables of addresses, without a browser. Each row gives
 * where the page or frame stands, where it wants to go and the expected verdict. Frame chains are
 * mostly written by hand, nearest frame first and without the main page, and one test builds such
 * a chain from frame events.
 */
import { expect, it } from 'vitest';
import { frameTree } from './frames.ts';
import { mainNavAllowed, subFrameNavAllowed } from './rules.ts';

const main = 'http://app.lumivane.localhost/index.html';
const widget = 'http://app.lumivane.localhost/widget-host.html';

// Both addresses lose their query and fragment before they are compared, so `?a#b` to
// `?role=uihost` counts as the same page. An empty current address is refused before any
// comparison.
it.each([
  [main, `${main}#x`, true],
  [`${main}?a#b`, `${main}?role=uihost`, true],
  ['', main, false],
  [main, 'file:///home/me/picture.svg', false],
  [main, 'blob:http://app.lumivane.localhost/1', false],
  [main, 'https://example.com/index.html', false],
])('the page at %s may go to %s: %s', (current, target, allowed) => {
  expect(mainNavAllowed(current, target)).toBe(allowed);
});

// A target must equal the widget host's address in full, while an address in the chain is stripped
// first. So `#stolen` is refused as a target, yet a frame already at `#x` still counts as the
// widget and is held to its narrower rules.
it.each([
  [[], 'kq-pv://abc/a.html', true],
  [['kq-pv://abc/a.html'], 'kq-pv://abc/b.html', true],
  [[], 'ABOUT:srcdoc', true],
  [[], 'kq-proj://f/a.html', false],
  [[], 'https://example.com/', false],
  [[], 'data:text/html,x', false],
  [[], widget, true],
  [[], `${widget}?stolen`, false],
  [[], `${widget}#stolen`, false],
  [[], 'http://app.lumivane.localhost/sub/widget-host.html', false],
  [[`${widget}#x`], 'kq-pv://abc/a.html', false],
  [['about:blank', widget], 'kq-pv://abc/a.html', false],
  [[widget], 'about:blank', true],
  [[widget], widget, true],
])('a frame within %j may go to %s: %s', (chain, target, allowed) => {
  expect(subFrameNavAllowed(`${main}?x#y`, chain, target)).toBe(allowed);
});

// An empty address gives nothing to resolve `widget-host.html` against, so no target can match.
it('allows no widget host beside a page without an address', () => {
  expect(subFrameNavAllowed('', [], widget)).toBe(false);
});

// Frame `b` never navigated and so reports `about:blank`. The walk stops at the id of the main
// page, which was never attached itself.
it('knows the addresses above a frame', () => {
  const frames = frameTree('page');
  frames.attached('a', 'page');
  frames.attached('b', 'a');
  frames.navigated('a', widget);
  expect(frames.chain('b')).toEqual(['about:blank', widget]);
  expect(frames.chain('page')).toEqual([]);
});

const EDITOR = 'http://code.lumivane.localhost/?folder=/a';

// The editor's place in the chain decides. First, it is the frame's own address and `https` is
// refused; further along, it surrounds the frame and `https` passes. The editor itself may open
// only in a frame directly below the main page that is blank or already shows it.
it.each([
  [['about:blank'], EDITOR, true],
  [[EDITOR], 'https://example.org/', false],
  [['about:blank', EDITOR], 'https://example.org/', true],
  [['about:blank', EDITOR], 'http://app.lumivane.localhost/widget-host.html', false],
  [['kq-pv://page/'], EDITOR, false],
  [['about:blank', 'kq-pv://page/'], EDITOR, false],
])('around the code editor, a frame at %j and %s: %s', (chain, target, allowed) => {
  expect(subFrameNavAllowed('http://app.lumivane.localhost/index.html', chain, target)).toBe(allowed);
});
