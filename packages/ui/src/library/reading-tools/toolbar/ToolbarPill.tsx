/*
 * Draws the button that stands in for a hidden toolbar and drives the change between the two. The
 * component itself moves nothing: its hooks write custom properties and a class to the parent
 * element, and the stylesheet can build the shrinking from them. One hook runs a spring towards
 * shown or hidden, the other reports the button's size.
 */
import { tx } from '@lumivane/core/i18n';
import { ChevronDown } from 'lucide-react';
import { type PointerEvent, type ReactNode, type RefObject, useLayoutEffect, useRef } from 'react';
import { onThemeChange, reduceMotion } from '../../../kit/appearance/index.ts';
import { readBar } from '../../reading/index.ts';
import { springAfter } from './spring.ts';

interface ToolbarPillProps {
  /** Whether the toolbar around it is hidden. */
  hidden: boolean;
  onShow: () => void;
  children?: ReactNode;
}

/** What is left of a hidden toolbar; brings it back. Its parent, the bar, shrinks into it. */
export function ToolbarPill({ hidden, onShow, children }: ToolbarPillProps) {
  const animated = readBar.use() === 'auto';
  const pill = useRef<HTMLButtonElement>(null);
  useBarState(pill, hidden, animated);
  useMeasure(pill, animated);
  // A mouse only has to pass over the pill, but not with a button held, as in a drag. Touch and
  // pen go through the click.
  const enter = ({ pointerType, buttons }: PointerEvent) => {
    if (pointerType === 'mouse' && buttons === 0) onShow();
  };
  return (
    <button
      ref={pill}
      type="button"
      className="read-pill"
      title={tx('显示工具栏')}
      tabIndex={hidden ? 0 : -1}
      aria-hidden={!hidden}
      onClick={onShow}
      onPointerEnter={enter}
    >
      {children}
      <ChevronDown size={14} aria-hidden />
    </button>
  );
}

/** The spring runs over ten units, so that its ends are told apart finely. */
const HIDDEN = 10;
const HIDING = { response: 0.4, damping: 1 };
/**
 * Damping below 1 lets the bar swing a little past its end, so `--fb-p` dips just under 0 while it
 * comes back.
 */
const SHOWING = { response: 0.3, damping: 0.78 };

/** Keeps the bar's state in `--fb-p`: 0 is shown, 1 is hidden; a bar that rests hidden has the class `bar-rest`. */
function useBarState(pill: RefObject<HTMLElement | null>, hidden: boolean, animated: boolean): void {
  // Outlives the effect's runs, so that a bar turned round halfway goes on from its present place
  // and speed and doesn't jump.
  const state = useRef({ value: 0, velocity: 0 });
  useLayoutEffect(() => {
    const bar = pill.current?.parentElement;
    if (!bar) return;
    if (!animated) {
      state.current = { value: 0, velocity: 0 };
      bar.style.removeProperty('--fb-p');
      bar.classList.remove('bar-rest');
      return;
    }
    const to = hidden ? HIDDEN : 0;
    const start = { ...state.current };
    const show = (value: number, rests: boolean) => {
      bar.style.setProperty('--fb-p', String(Math.round((value / HIDDEN) * 10_000) / 10_000));
      bar.classList.toggle('bar-rest', rests && hidden);
    };
    if (reduceMotion() || start.value === to) {
      state.current = { value: to, velocity: 0 };
      show(to, true);
      return;
    }
    let began: number | undefined;
    const frame = (now: number) => {
      // Time counts from the first frame, not from the effect. Each frame is worked out from the
      // start state, so dropped frames add no error.
      began ??= now;
      const { rests, ...next } = springAfter((now - began) / 1000, {
        from: start.value,
        to,
        velocity: start.velocity,
        ...(hidden ? HIDING : SHOWING),
      });
      state.current = next;
      show(next.value, rests);
      // Keeps the newest request's id, which the cleanup needs to stop the run.
      if (!rests) running = requestAnimationFrame(frame);
    };
    let running = requestAnimationFrame(frame);
    return () => cancelAnimationFrame(running);
  }, [pill, hidden, animated]);
}

/** Tells the bar how large the pill is. */
function useMeasure(pill: RefObject<HTMLElement | null>, animated: boolean): void {
  useLayoutEffect(() => {
    const element = pill.current;
    const bar = element?.parentElement;
    if (!animated || !element || !bar) return;
    const measure = () => {
      bar.style.setProperty('--pill-w', `${element.offsetWidth}px`);
      bar.style.setProperty('--pill-h', `${element.offsetHeight}px`);
    };
    measure();
    const watching = new ResizeObserver(measure);
    for (const watched of [bar, element]) watching.observe(watched);
    // A theme can change the pill's size too, so it is measured again then.
    const endThemes = onThemeChange(measure);
    return () => {
      watching.disconnect();
      endThemes();
    };
  }, [pill, animated]);
}
