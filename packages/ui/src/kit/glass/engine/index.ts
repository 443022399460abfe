/*
 * Puts the glass look on the page and takes it off when the signal aborts. startGlass marks the
 * root element and then runs the installers, which tie their own clean-up to the same signal. From
 * then on, changes of clarity or system settings retone the lenses, changes of level make
 * listeners ask again what is allowed, and changes in the document lead to a scan in the next
 * frame. The scan updates the shared map of surfaces, on which pop-ups and the clean-up rely.
 */
import './glass.css';
import './controls.css';
import './running.css';
import { onLayoutChange, onThemeChange, reduceMotion } from '../../appearance/index.ts';
import {
  dropFilters,
  installNamedFilters,
  knobLensFilter,
  retoneLenses,
  setLiteState,
  setToneInputs,
} from '../lens/index.ts';
import { installFrameGovernor, onSpringFrame, Spring, setVars, stopSprings } from '../motion/index.ts';
import { installHoverLabels } from './hover-labels.ts';
import { installKnobs } from './knobs.ts';
import { clarity, isFullLens, levelChanged, onLevel, WANTS_PLAIN, WANTS_STILL } from './level.ts';
import { followPopups, installMorphs } from './morphs.ts';
import { installPointerLight } from './pointer-light.ts';
import { installPressLight } from './press-light.ts';
import { installSegmentDrag } from './segment-drag.ts';
import { followSegments, SEGMENTS, segments } from './segments.ts';
import { installSidebarStrip } from './sidebar-strip.ts';
import {
  applyAllLenses,
  applySurfaceLens,
  releaseSurface,
  scanGlassSurfaces,
  surfaceSelector,
  surfaces,
} from './surfaces.ts';

export { Droplet, type DropletProps } from './Droplet.tsx';
export { GlassClaritySlider } from './GlassClaritySlider.tsx';
export { RunningBorder } from './RunningBorder.tsx';

const root = document.documentElement;

/** Follows the clarity, and what the system asks for. */
function installTone(signal: AbortSignal): void {
  const plain = matchMedia(WANTS_PLAIN);
  // 0 is clear glass and 1 the plain look the system can ask for. The spring starts at its goal,
  // so nothing eases in at the start.
  const frost = new Spring(Number(plain.matches), [0.4, 1], 0.01);
  let shownFrost = frost.x;
  function retone(): void {
    shownFrost = frost.x;
    setVars(root, { clarity: clarity.get() });
    setToneInputs({ clarity: clarity.get(), frost: frost.x, still: reduceMotion() });
    retoneLenses();
  }
  // The frost only sets out for its new goal here. The frame hook below retones again as long as
  // it moves.
  function systemChanged(): void {
    frost.to(Number(plain.matches));
    retone();
    levelChanged();
  }
  for (const query of [plain, matchMedia(WANTS_STILL)]) query.addEventListener('change', systemChanged, { signal });
  // Other springs bring frames too, and those must not retone the lenses.
  onSpringFrame(() => frost.x !== shownFrost && retone());
  signal.addEventListener('abort', clarity.subscribe(retone));
  retone();
}

/** Step sliders show their lens at rest, too: all have the same. */
function installRestLens(signal: AbortSignal): void {
  const show = (isShown: boolean) => {
    root.classList.toggle('lg-rest', isShown);
    setVars(root, { rest: isShown ? knobLensFilter('step', 28, 20) : null });
  };
  const stop = onLevel(() => show(isFullLens()));
  signal.addEventListener('abort', () => {
    stop();
    show(false);
  });
  // onLevel reports changes, so the first state is set by hand.
  show(isFullLens());
}

/** One pass in the frame after the document has changed, which is before that change is painted. */
function installScan(signal: AbortSignal): void {
  const updateSidebarBleed = installSidebarStrip(signal);
  let frame = 0;
  // The surfaces come first: followPopups finds what has closed by its absence from that map.
  // Clearing `frame` at the start lets a change made during the scan ask for another one.
  function scan(isFirst = false): void {
    frame = 0;
    const added = scanGlassSurfaces();
    // The lens of these surfaces is applied again when their class changes.
    for (const element of added)
      if (surfaces.get(element) === 'tint') tints.observe(element, { attributeFilter: ['class'] });
    followPopups(added, !isFirst);
    followSegments();
    updateSidebarBleed();
  }
  const soon = () => {
    // All requests before the next frame share one scan.
    frame ||= requestAnimationFrame(() => scan());
  };
  const tints = new MutationObserver((records) => {
    for (const { target } of records) applySurfaceLens(target as HTMLElement);
    soon();
  });
  const changes = new MutationObserver((records) => {
    // A scan is due anyway, so the records need no search.
    if (frame) return;
    const wanted = `${surfaceSelector()}, ${SEGMENTS}, .sidebar`;
    const matters = (node: Node) => node instanceof Element && (node.matches(wanted) || node.querySelector(wanted));
    // Removed nodes count as well, since that is how a closing pop-up shows.
    if (records.some(({ addedNodes, removedNodes }) => [...addedNodes, ...removedNodes].some(matters))) soon();
  });
  changes.observe(document.body, { childList: true, subtree: true });
  for (const stop of [onLayoutChange(soon), onLevel(soon), onThemeChange(applyAllLenses), onThemeChange(levelChanged)])
    signal.addEventListener('abort', stop);
  // Stops the observers and a pending scan before the surfaces are released, so that none is taken
  // up again.
  signal.addEventListener('abort', () => {
    changes.disconnect();
    tints.disconnect();
    cancelAnimationFrame(frame);
    for (const segment of segments.values()) segment.dispose();
    for (const element of surfaces.keys()) releaseSurface(element);
  });
  scan(true);
}

/**
 * The class must be there before the listeners are told, because isFullLens reads it. startGlass
 * takes both classes off at the abort.
 */
function stepDown(level: 1 | 2): void {
  root.classList.add(level === 1 ? 'lg-lite' : 'lg-low');
  if (level === 1) setLiteState(true);
  levelChanged();
}

/** The glass brings animations of its own, so what is open would make its entrance again when the look changes. */
function withoutEntrances(change: () => void): void {
  const before = new Set(document.getAnimations());
  change();
  // Only what the change itself has started is brought to its end. Endless animations are left
  // out, as finish() throws on them.
  for (const animation of document.getAnimations())
    if (!before.has(animation) && animation.effect?.getComputedTiming().endTime !== Infinity) animation.finish();
}

/** Runs until the signal, and leaves nothing behind then. */
export function startGlass(signal: AbortSignal): void {
  // Animations elsewhere, such as the running border, pause by this class.
  const markFocus = () => root.classList.toggle('win-blur', !document.hasFocus());
  for (const type of ['focus', 'blur']) window.addEventListener(type, markFocus, { signal });
  markFocus();
  withoutEntrances(() => root.classList.add('lg-lens'));
  installNamedFilters();
  installFrameGovernor(stepDown, signal);
  const installers = [installTone, installRestLens, installMorphs, installScan, installPressLight, installSegmentDrag];
  // Before anything else is undone.
  signal.addEventListener('abort', () => withoutEntrances(() => root.classList.remove('lg-lens')));
  for (const install of [...installers, installKnobs, installPointerLight, installHoverLabels]) install(signal);
  // Abort listeners run in the order in which they were added, so this comes after the installers'
  // clean-up. The knob's, for one, still sets its springs.
  signal.addEventListener('abort', () => {
    stopSprings();
    dropFilters();
    setVars(root, { clarity: null });
    root.classList.remove('lg-lite', 'lg-low', 'win-blur');
  });
}
