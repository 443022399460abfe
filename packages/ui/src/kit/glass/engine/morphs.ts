// Menus and dialogs grow out of the control that opened them, and return into it. They can be used all the while.
import { reduceMotion } from '../../appearance/index.ts';
import { scalableFilterCopy } from '../lens/index.ts';
import { clamp, mix, onSpringFrame, px, radiusOf, Spring, type SpringPair, setVars, tween } from '../motion/index.ts';
import { type Box, boxOf, fadeDim, Ghost, type MorphRecord, morphRecord, type Source } from './ghost.ts';
import { hasMark } from './level.ts';
import { applySurfaceLens, surfaces } from './surfaces.ts';

const FLYING = '.menu, .modal, .settings, .search-box, .sheet-group, .typography-popover, .composer-popup';
/** These fade in where they stand. */
const IN_PLACE = '.excerpt-popup, .md-format-bar, .card-bar, .picked-bar';
const OPENERS = 'button, [role=button], [role=menuitem], [role=tab], summary, select';
/**
 * Milliseconds for which a press counts as the cause of what opens.
 */
const SOURCE_LIFE = 900;
/**
 * Pixels between a menu and the last press beyond which the two are taken as unrelated.
 */
const LARGEST_GAP = 160;
const PAIRS: Record<'sheet' | 'other', [opening: SpringPair, closing: SpringPair]> = {
  sheet: [
    [0.36, 0.88],
    [0.28, 1],
  ],
  other: [
    [0.28, 0.8],
    [0.22, 1],
  ],
};

/**
 * One ghost on its way. The edges are four springs for left, top, right and bottom in window
 * pixels, and a flight that takes over from another may go on with them.
 */
interface Flight {
  record: MorphRecord;
  ghost: Ghost;
  edges: Spring[];
  /** Where it began, or returns to. */
  from: Source;
  /** It fades over the fifth of the way that is nearest to its source. */
  melt: boolean;
  isClosing: boolean;
  /**
   * Keeps the source's small swell to once a flight.
   */
  absorbed?: boolean;
}

/**
 * Pop-ups the scan has found and not yet seen gone, whether or not they flew in.
 */
const records = new Map<HTMLElement, MorphRecord>();
const flights = new Set<Flight>();
const fades = new Map<MorphRecord, () => void>();
/**
 * Noted while a pop-up is open, because its scrollers lose their offsets when it is taken out of
 * the document.
 */
const scrolled = new Map<Element, [number, number]>();
let last: (Source & { at: number }) | undefined;

const morphsOff = () => reduceMotion() || hasMark('lg-low') || document.hidden;
const isSheet = ({ element }: MorphRecord) => element.matches('.modal, .settings, .search-box, .sheet-group');
const sourceOf = (element: HTMLElement): Source => ({ element, box: boxOf(element), radius: radiusOf(element) });
/**
 * Adds up how far the four edges are apart, so a box moved 10 px to the right is 20 away.
 */
const distance = (one: Box, other: Box) => one.reduce((sum, edge, at) => sum + Math.abs(edge - other[at]!), 0);

/**
 * Shrinks about the centre: [0, 0, 200, 100] by 0.94 gives [6, 3, 194, 97].
 */
function scaled([l, t, r, b]: Box, by: number): Box {
  const [x, y] = [((r - l) * (1 - by)) / 2, ((b - t) * (1 - by)) / 2];
  return [l + x, t + y, r - x, b - y];
}

function recordMorphSource({ target, type, detail, clientX: x, clientY: y }: MouseEvent): void {
  const opener = type !== 'contextmenu' && target instanceof Element ? target.closest<HTMLElement>(OPENERS) : null;
  // A click with detail 0 comes from the keyboard or a script and has no useful point, so the
  // source noted before stands.
  if (!opener && type === 'click' && detail === 0) return;
  // What a menu's item opens returns to the control that opened the menu.
  const menu = opener?.closest<HTMLElement>('.menu');
  const element = (menu && records.get(menu)?.source?.element) || opener;
  // For a menu's item, the box is the item's, from which the new pop-up grows, while the element
  // is the one to return to.
  last = {
    ...(opener ? { ...sourceOf(opener), element: element! } : { box: [x, y, x, y], radius: 6 }),
    at: performance.now(),
  };
}

/**
 * Can be called in mid-flight, when the home has shifted, and turns the same springs to the new
 * goal.
 */
function aim(flight: Flight): void {
  const pair = PAIRS[isSheet(flight.record) ? 'sheet' : 'other'][Number(flight.isClosing)]!;
  const goal = flight.isClosing ? flight.from.box : flight.record.home;
  for (const [at, edge] of flight.edges.entries()) edge.tune(pair).to(goal[at]!);
}

function unmask({ element }: MorphRecord): void {
  element.classList.remove('lg-morphing');
  setVars(element, { mask: null });
}

function land(flight: Flight): void {
  flights.delete(flight);
  flight.ghost.element.remove();
  unmask(flight.record);
}

/** A pop-up may be moved into the window, or get its content, while it flies. */
function remeasureMorph(flight: Flight): void {
  const { record } = flight;
  const home = boxOf(record.element);
  // Half a pixel of tolerance keeps tiny shifts from applying the lens anew on each frame.
  const lens = distance(home, record.home) > 0.5 && applySurfaceLens(record.element);
  if (!lens) return;
  flight.ghost.takeLook(Object.assign(record, lens, { home }));
  aim(flight);
}

function renderMorphFrame(flight: Flight): void {
  const { record, ghost, edges, from, melt, isClosing } = flight;
  if (!isClosing && record.element.isConnected) remeasureMorph(flight);
  const box = edges.map(({ x }) => x) as Box;
  const way = distance(from.box, record.home);
  // 0 at the source and 1 at home: with 600 to go in all and 150 left, it is 0.75. Where both
  // boxes are the same there is nothing to divide by.
  const progress = way ? clamp(1 - distance(box, record.home) / way) : 1;
  // A closing ghost is done at the last percent and need not wait for its springs to settle.
  if (!edges.some(({ isMoving }) => isMoving) || (isClosing && progress < 0.01)) {
    land(flight);
    return;
  }
  // A melting ghost has half its opacity at a progress of 0.1 and all of it from 0.2 on.
  ghost.draw(box, mix(from.radius, record.r, progress), melt ? clamp(progress / 0.2) : 1);
  if (!isClosing) {
    // Shows the pop-up's content just where the ghost is, relative to its home. Springs may cross
    // over, and a negative mask size would be invalid.
    const [l, t, r, b] = box;
    setVars(record.element, {
      mask: `${px(l - record.home[0])} ${px(t - record.home[1])} / ${px(Math.max(0, r - l))} ${px(Math.max(0, b - t))}`,
    });
  } else if (progress < 0.1 && !flight.absorbed) {
    flight.absorbed = true;
    // The source swells by about 3 px whatever its width, so a button of 60 px goes to 1.05. Below
    // 30 px the scale stays at 1.1.
    from.element?.animate(
      { scale: [1, 1 + 3 / Math.max(30, from.box[2] - from.box[0]), 1] },
      { duration: 260, easing: 'ease-out' },
    );
  }
}

/**
 * Draws at once, so that the ghost is in its place before the next frame.
 */
function launch(flight: Flight): void {
  flights.add(flight);
  aim(flight);
  renderMorphFrame(flight);
}

const edgesAt = (box: Box) => box.map((edge) => new Spring(edge, PAIRS.other[0], 0.4));

/** Weakens or strengthens the record's lens over a moment. */
function fade(
  record: MorphRecord,
  duration: number,
  draw: (progress: number, filter: string) => number,
  end: () => void,
): void {
  // The strength changes on a copy of the lens's filter. Without one, `draw` gets the record's own
  // value and just its other effects show.
  const copy = scalableFilterCopy(record.value);
  const stop = tween(
    duration,
    (progress) => {
      const strength = draw(progress, copy?.value ?? record.value);
      copy?.set(strength);
    },
    () => {
      fades.delete(record);
      copy?.drop();
      end();
    },
  );
  // Lets `release` and the abort end the fade early.
  fades.set(record, stop);
}

function materialiseInPlace(record: MorphRecord): void {
  const { element } = record;
  element.classList.add('lg-mat');
  function draw(progress: number, filter: string): number {
    // Quick at first: half way through, the strength is already 0.875.
    const strength = 1 - (1 - progress) ** 3;
    setVars(element, { mat: filter, ga: strength });
    return strength;
  }
  fade(record, 180, draw, () => {
    element.classList.remove('lg-mat');
    setVars(element, { mat: null, ga: null });
  });
}

function closeInPlace(record: MorphRecord): void {
  const ghost = new Ghost(record);
  const shrink = record.element.matches(IN_PLACE) ? 0 : 0.04;
  ghost.mountClosingGhost(record, scrolled);
  function draw(progress: number, filter: string): number {
    // Slow at first: half way through, a quarter is gone, which leaves an opacity of 0.75 and,
    // with the shrink of 0.04, a scale of 0.99.
    const gone = progress ** 2;
    setVars(ghost.element, { gf: filter });
    ghost.draw(scaled(record.home, 1 - shrink * gone), record.r, 1 - gone);
    return 1 - gone;
  }
  fade(record, 140, draw, () => ghost.element.remove());
}

function freshSource(element: HTMLElement): Source | undefined {
  if (!last || performance.now() - last.at > SOURCE_LIFE) return undefined;
  const [[l, t, r, b], [left, top, right, bottom]] = [last.box, boxOf(element)];
  // Of the four differences, the largest is the gap between the boxes, and it is negative where
  // they overlap. A menu 200 px below the last press therefore gets no source. Other pop-ups may
  // open at any distance.
  return element.matches('.menu') && Math.max(l - right, left - r, t - bottom, top - b) > LARGEST_GAP
    ? undefined
    : last;
}

/** `previous` is a dialog whose place it takes. */
function openMorph(element: HTMLElement, flies: boolean, previous?: MorphRecord): void {
  const lens = applySurfaceLens(element);
  if (!lens) return;
  const isBare = element.matches(IN_PLACE);
  // A dialog that takes another's place inherits its source, so closing it leads back to the
  // control that opened the first.
  const record = morphRecord(element, lens, isBare ? undefined : previous ? previous.source : freshSource(element));
  // Recorded before the test for flying, so that one that did not fly in can still fly out.
  records.set(element, record);
  if (!flies) return;
  if (isBare) {
    materialiseInPlace(record);
    return;
  }

  const { source, home, r } = record;
  // A ghost still on its way back to the same control is caught, and its springs carry the new
  // flight on from there.
  const returning = [...flights].find(
    ({ isClosing, from }) => isClosing && from.element && from.element === source?.element,
  );
  const from = previous
    ? { box: previous.home, radius: previous.r }
    : (source ?? { box: scaled(home, isSheet(record) ? 0.94 : 0.97), radius: r });
  if (returning) land(returning);
  if (previous) record.dim?.setAttribute('data-lg-dimmed', '');
  const ghost = new Ghost(record);
  ghost.mountUnder(record);
  element.classList.add('lg-morphing');
  launch({ record, ghost, from, edges: returning?.edges ?? edgesAt(from.box), melt: !previous, isClosing: false });
}

function closeMorph(record: MorphRecord, opening?: Flight): void {
  // While the backdrop is still in the page, it does its own dimming.
  if (record.dim && !record.dim.isConnected) fadeDim(record);
  const { element } = record.source ?? {};
  // The source is measured afresh, as it may have moved. If it is hidden or gone, an opening cut
  // short goes back to where it began, and anything else fades where it stands.
  const target = element?.checkVisibility() ? sourceOf(element) : opening?.from;
  if (!target) {
    closeInPlace(record);
    return;
  }
  const ghost = new Ghost(record);
  ghost.mountClosingGhost(record, scrolled);
  launch({ record, ghost, from: target, edges: opening?.edges ?? edgesAt(record.home), melt: true, isClosing: true });
}

/** Ends what a pop-up is in the middle of, and gives the flight on which it was. */
function release(record: MorphRecord): Flight | undefined {
  // The flight is looked up before it lands but stays usable after that: closeMorph goes on with
  // its springs.
  const flight = [...flights].find((flight) => flight.record === record);
  records.delete(record.element);
  fades.get(record)?.();
  if (flight) land(flight);
  return flight;
}

/** Told of the surfaces that a scan has found. Those that were there before the glass do not fly. */
export function followPopups(added: HTMLElement[], areNew: boolean): void {
  // Without flying, pop-ups are still recorded and released.
  const flies = areNew && !morphsOff();
  const gone = new Map(
    [...records.values()].filter(({ element }) => !surfaces.has(element)).map((record) => [record, release(record)]),
  );
  for (const element of added.filter((element) => element.matches(`${FLYING}, ${IN_PLACE}`))) {
    // A dialog that comes in the same scan in which another with a backdrop went takes its place.
    // The old one leaves `gone`, or it would fly back as well.
    const previous = element.matches('.modal') ? [...gone.keys()].find(({ dim }) => dim) : undefined;
    if (previous) gone.delete(previous);
    openMorph(element, flies, previous);
  }
  // An element can stop being a surface and yet stay in the page. It must not close, since the
  // closing ghost takes the element itself.
  for (const [record, opening] of gone) if (flies && !record.element.isConnected) closeMorph(record, opening);
  // Only after the closings, which still need the offsets of what has just been removed.
  for (const scroller of scrolled.keys()) if (!scroller.isConnected) scrolled.delete(scroller);
}

/** A pop-up closes from where it is by then, which can't be asked once it has gone. */
function remeasureAll(): void {
  for (const record of records.values())
    if (record.element.isConnected && !record.element.matches('.lg-morphing'))
      Object.assign(record, applySurfaceLens(record.element), { home: boxOf(record.element) });
}

export function installMorphs(signal: AbortSignal): void {
  const options = { capture: true, passive: true, signal };
  for (const type of ['pointerdown', 'click', 'contextmenu'] as const)
    window.addEventListener(type, recordMorphSource, options);
  // A press or key may be what closes the pop-up. In the capture phase on the window, this
  // measures it before handlers further down run.
  for (const type of ['pointerdown', 'keydown'])
    window.addEventListener(type, () => records.size && remeasureAll(), options);
  function noteScroll({ target }: Event): void {
    // Scroll events of elements don't bubble, so they are seen here thanks to `capture`.
    if (target instanceof Element && target.closest(FLYING))
      scrolled.set(target, [target.scrollLeft, target.scrollTop]);
  }
  window.addEventListener('scroll', noteScroll, options);
  onSpringFrame(() => {
    for (const flight of [...flights]) renderMorphFrame(flight);
  });
  signal.addEventListener('abort', () => {
    // Landing also takes the mask off a pop-up that stays open.
    for (const flight of flights) land(flight);
    for (const stop of fades.values()) stop();
    for (const dim of document.querySelectorAll('.lg-ghost-dim')) dim.remove();
    records.clear();
    scrolled.clear();
    last = undefined;
  });
}
