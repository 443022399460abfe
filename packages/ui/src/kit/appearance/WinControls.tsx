/*
 * Draws the minimise, maximise or restore, and close buttons, and keeps two marks on the
 * document's root: the class `wc-full` and the colour `--wc-fg`. The window's state comes from
 * `controls`, asked once on mount and then followed through its events. The colour is read from
 * the page at intervals, from whatever lies beside the buttons.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useRef, useState } from 'react';
import type { WinControls as Controls } from '../platform/index.ts';

const GLYPHS = { min: '\ue921', max: '\ue922', restore: '\ue923', close: '\ue8bb' };
const BARS = '.toolbar, .insp-head, .practice-head, .vp-head, .vibe-side-head, .feed-top, .modal-backdrop';
const LOOK_EVERY = 700;

/** The colour of the icons beside the window's buttons, whatever bar lies there now. */
function colorBeside(buttons: Element): string | null {
  // The point is 200 pixels from the right edge and 20 from the top. Elements come topmost first,
  // and the buttons themselves are skipped, for their colour is the one being set.
  const element = document
    .elementsFromPoint(window.innerWidth - 200, 20)
    .find((candidate) => !buttons.contains(candidate));
  if (!element) return null;
  const bar = element.closest(BARS) ?? element;
  // Prefers an enabled icon button, as a disabled one may have another colour; a bar without one
  // gives its own text colour.
  return getComputedStyle(bar.querySelector('.icon-btn:enabled') ?? bar).color;
}

/** The buttons of a window that has no title bar of the system. */
export function WinControls({ controls }: { controls: Controls }) {
  const box = useRef<HTMLDivElement>(null);
  const [maximised, setMaximised] = useState(false);

  useEffect(() => {
    const { classList } = document.documentElement;
    const follow = (full: boolean) => classList.toggle('wc-full', full);
    controls.ctl('state').then(setMaximised, () => {});
    controls.ctl('full').then(follow, () => {});
    const offMaxed = controls.onMaxed(setMaximised);
    const offFull = controls.onFull(follow);
    return () => {
      offMaxed();
      offFull();
      // The class sits on the root, outside React's tree, so it would outlast this component.
      classList.remove('wc-full');
    };
  }, [controls]);

  useEffect(() => {
    const { style } = document.documentElement;
    const look = () => {
      const color = box.current && colorBeside(box.current);
      // Writes only a changed colour, since each write alters the root's `style` attribute, which
      // the font loader observes.
      if (color && color !== style.getPropertyValue('--wc-fg')) style.setProperty('--wc-fg', color);
    };
    look();
    // Another bar can come to lie there without any event that this component hears, hence the
    // timer.
    const timer = setInterval(look, LOOK_EVERY);
    return () => clearInterval(timer);
  }, []);

  const button = (name: string, glyph: string, run: () => void, className?: string) => (
    <button type="button" className={className} title={name} aria-label={name} onClick={run}>
      {glyph}
    </button>
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps a double click from the title bar
    <div ref={box} className="win-ctl" onDoubleClick={(event) => event.stopPropagation()}>
      {button(tx('最小化'), GLYPHS.min, () => void controls.ctl('min'))}
      {button(maximised ? tx('还原') : tx('最大化'), maximised ? GLYPHS.restore : GLYPHS.max, () =>
        controls.ctl('max').then(setMaximised, () => {}),
      )}
      {button(tx('关闭'), GLYPHS.close, () => void controls.ctl('close'), 'close')}
    </div>
  );
}
