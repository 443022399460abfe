/*
 * Tests what the page's panels cover of the native web pane: the kind of cover, the joined box of
 * the panels and the hook that tells of open dialogs. The DOM is built by hand for each case.
 */
import { act, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeEach, expect, it, vi } from 'vitest';
import { overlayGeometry, phoneWebCover, useOverlay } from './index.ts';

const seen: boolean[] = [];
const Probe = () => void seen.push(useOverlay());

beforeEach(() => {
  // Each media query matches, so the class on the root element and the panels alone decide the
  // cover.
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
});

// The first row has both panels, and `full` wins over `strip`. An inspector's scrim doesn't count
// by itself, and without the `mobile` class nothing does.
it.each([
  ['mobile', '<div class="browser-ai"></div><div class="sb-scrim"></div>', 'full'],
  ['mobile', '<div class="sb-scrim insp-scrim"></div><div class="sb-scrim"></div>', 'strip'],
  ['mobile', '<div class="sb-scrim insp-scrim"></div>', undefined],
  ['', '<div class="browser-ai"></div>', undefined],
])('on a %s page with %s the panels cover %s', (mark, panels, cover) => {
  document.documentElement.className = mark;
  document.body.innerHTML = `<div class="app">${panels}<div class="browser-main"><i></i></div></div>`;
  expect(phoneWebCover(document.querySelector('i') as Element)).toBe(cover);
});

it('joins what panels over the page cover', () => {
  document.body.innerHTML = `
    <aside class="inspector" style="position:fixed" data-box="200 0 300 400"></aside>
    <div class="browser-ai" style="position:absolute" data-box="150 50 260 500"></div>
    <aside class="inspector" data-box="0 0 900 900"></aside>
    <aside class="inspector hidden" style="position:fixed" data-box="0 0 900 900"></aside>`;
  for (const panel of document.querySelectorAll<HTMLElement>('[data-box]')) {
    const [left, top, right, bottom] = (panel.dataset.box ?? '').split(' ').map(Number);
    // Boxes come from `data-box`, so the result doesn't hang on layout.
    panel.getBoundingClientRect = () => ({ left, top, right, bottom }) as DOMRect;
  }
  // The union of the first two boxes: left min(200, 150), top min(0, 50), right max(300, 260),
  // bottom max(400, 500). The third panel isn't positioned over the page and the fourth is hidden,
  // so their 900 doesn't show.
  const drawer = { left: 150, top: 0, right: 300, bottom: 500 };
  expect(overlayGeometry()).toEqual({ modal: false, inspScrim: false, drawer });
});

it('tells while a dialog is open', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const place = document.createElement('div');
  document.body.replaceChildren(place);
  const root = createRoot(place);
  await act(async () => root.render(createElement(Probe)));
  const dialog = document.createElement('div');
  dialog.className = 'modal-backdrop';
  // The async `act` gives the mutation observer time to report and the probe to render before the
  // check.
  await act(async () => document.body.append(dialog));
  expect(seen.at(-1)).toBe(true);
  await act(async () => dialog.remove());
  expect(seen.at(-1)).toBe(false);
  await act(async () => root.unmount());
});
