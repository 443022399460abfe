/*
 * Turns whatever the preference storage holds into complete state for the piano roll, the panels
 * and the views of each project. Loading passes through readers that check field by field and
 * replace what does not fit, so callers get full records, or undefined where a project has no
 * usable one. Roll preferences are saved by merging changes into the stored record, the panel
 * layout as a whole, and project views as one entry in a map shared by many projects.
 */
import { preference } from '../../kit/preferences/index.ts';
import { AI_PANEL, clamp, EDITORS, HEADS, INSPECTOR, KEYS, LIBRARY, ROW, VELOCITY_LANE } from './dimensions.ts';

type Fields = Record<string, unknown>;
/**
 * `typeof null` is 'object' too, hence the second test. Arrays pass, and then simply lack the
 * named fields.
 */
const fieldsOf = (stored: unknown): Fields | undefined =>
  typeof stored === 'object' && stored !== null ? (stored as Fields) : undefined;

/**
 * NaN has to be caught here, because `clamp` would hand it on.
 */
const numberOr = (value: unknown, fallback: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : fallback;

/**
 * A number out of range moves to the nearest limit, while anything else takes the fallback: for
 * ROW, 500 becomes 160 and '500' becomes 56.
 */
const within = (value: unknown, { min, max }: { min: number; max: number }, fallback: number): number =>
  clamp(numberOr(value, fallback), min, max);

/**
 * Compares without conversion, so a stored number 4 does not match the snap '4'.
 */
const oneOf = <T>(value: unknown, values: readonly T[], fallback: T): T =>
  values.includes(value as T) ? (value as T) : fallback;

export const ROLL_SNAPS = ['bar', 'half', '4', '8', '16', '32', 'off', 'smart'] as const;
export type RollSnap = (typeof ROLL_SNAPS)[number];
export const QUANTIZE_DIVISIONS = [4, 8, 16, 32] as const;
export const STRENGTHS = [0.25, 0.5, 0.75, 1] as const;

export interface Quantize {
  div: (typeof QUANTIZE_DIVISIONS)[number];
  triplet: boolean;
}

export interface RollPrefs {
  laneH: number;
  snap: RollSnap;
  triplet: boolean;
  quant: Quantize;
  strength: number;
  /** The view follows the playhead. */
  follow: boolean;
  /** Notes sound while they are edited. */
  hear: boolean;
}

/**
 * An unknown division discards the triplet flag with it. Triplets are kept only for 8 and 16: a
 * stored 32 with triplet reads as plain 32.
 */
function readQuantize(stored: unknown): Quantize {
  const fields = fieldsOf(stored) ?? {};
  const div = QUANTIZE_DIVISIONS.find((each) => each === fields.div);
  if (!div) return { div: 16, triplet: false };
  return { div, triplet: fields.triplet === true && (div === 8 || div === 16) };
}

/**
 * Given undefined, this yields the defaults. `follow` and `hear` are on unless stored as false;
 * `triplet` is off unless stored as true.
 */
function readRollPrefs(stored: unknown): RollPrefs {
  const fields = fieldsOf(stored) ?? {};
  return {
    laneH: within(fields.laneH, { min: 0, max: VELOCITY_LANE.max }, VELOCITY_LANE.height),
    snap: oneOf(fields.snap, ROLL_SNAPS, 'smart'),
    triplet: fields.triplet === true,
    quant: readQuantize(fields.quant),
    strength: oneOf(fields.strength, STRENGTHS, 1),
    follow: fields.follow !== false,
    hear: fields.hear !== false,
  };
}

const rollPrefs = preference<RollPrefs>('music-roll', readRollPrefs(undefined), readRollPrefs);
export const loadRollPrefs = (): RollPrefs => rollPrefs.get();
export const saveRollPrefs = (prefs: Partial<RollPrefs>): void => rollPrefs.set({ ...rollPrefs.get(), ...prefs });

const EDITOR_TABS = ['mixer', 'audio', 'slice', 'sampler', 'ref', 'spectrum', 'roll'] as const;
export type EditorTab = (typeof EDITOR_TABS)[number];

const PANELS = ['inspector', 'library', 'editors', 'ai'] as const;
export type Panel = (typeof PANELS)[number];

export interface PanelLayout {
  panels: Record<Panel, boolean>;
  aiW: number;
  editorsH: number;
  headersW: number;
  libraryW: number;
  inspectorW: number;
  editorTab: EditorTab;
  timeMode: 'bars' | 'time';
  rowH: number;
}

const SHOWN: PanelLayout['panels'] = { inspector: false, library: false, editors: true, ai: false };

function readPanelLayout(stored: unknown): PanelLayout {
  const fields = fieldsOf(stored) ?? {};
  const panels = fieldsOf(fields.panels) ?? {};
  // Each panel is judged alone, so a record that lacks one, or holds no boolean for it, still
  // gives the full set.
  const shown = PANELS.map((panel) => [panel, typeof panels[panel] === 'boolean' ? panels[panel] : SHOWN[panel]]);
  return {
    panels: Object.fromEntries(shown),
    aiW: within(fields.aiW, AI_PANEL, AI_PANEL.width),
    editorsH: within(fields.editorsH, EDITORS, EDITORS.height),
    headersW: within(fields.headersW, HEADS, HEADS.width),
    libraryW: within(fields.libraryW, LIBRARY, LIBRARY.width),
    inspectorW: within(fields.inspectorW, INSPECTOR, INSPECTOR.width),
    editorTab: oneOf(fields.editorTab, EDITOR_TABS, 'roll'),
    timeMode: fields.timeMode === 'time' ? 'time' : 'bars',
    rowH: within(fields.rowH, ROW, ROW.height),
  };
}

const panelLayout = preference<PanelLayout>('music-panels', readPanelLayout(undefined), readPanelLayout);
export const loadPanelLayout = (): PanelLayout => panelLayout.get();
export const savePanelLayout = (layout: PanelLayout): void => panelLayout.set(layout);

export interface SavedRollView {
  pxPerTick: number;
  originTick: number;
  keyH: number;
  scrollY: number;
}

export interface SavedArrangeView {
  pxPerTick: number;
  originTick: number;
  scrollY: number;
}

/** What each project keeps, the latest ones only: a record for every song ever opened would fill the storage. */
const PROJECTS = 60;

/**
 * Undefined from `load` means no usable record; `loadRollView` then takes its defaults and reports
 * the project as not seen before.
 */
export function perProject<T>(name: string, read: (stored: Fields) => T | undefined) {
  const records = preference<Record<string, unknown>>(name, {}, fieldsOf);
  return {
    load: (project: string): T | undefined => {
      const stored = fieldsOf(records.get()[project]);
      return stored && read(stored);
    },
    save: (project: string, value: T): void => {
      // Taking the project out first puts it at the end when it is added again, so `slice` drops
      // from the front those saved longest ago. With 60 others, a new project makes 61 entries and
      // the first goes. This relies on insertion order, which keys that read as whole numbers do
      // not follow.
      const { [project]: _, ...others } = records.get();
      records.set(Object.fromEntries([...Object.entries(others), [project, value]].slice(-PROJECTS)));
    },
  };
}

/**
 * NaN, zero and negative numbers all fail the comparison.
 */
const zoomOf = ({ pxPerTick }: Fields) => (typeof pxPerTick === 'number' && pxPerTick > 0 ? pxPerTick : undefined);

/**
 * Without a usable zoom the whole record is rejected; the other fields are repaired singly.
 * Scrolling has no upper limit here, since that depends on the size of the roll, which
 * `moveRollView` knows.
 */
export const rollViews = perProject<SavedRollView>('music-roll-views', (fields) => {
  const pxPerTick = zoomOf(fields);
  return (pxPerTick && {
    pxPerTick,
    originTick: Math.max(0, numberOr(fields.originTick, 0)),
    keyH: within(fields.keyH, KEYS, KEYS.height),
    scrollY: Math.max(0, numberOr(fields.scrollY, 0)),
  }) as SavedRollView | undefined;
});

export const arrangeViews = perProject<SavedArrangeView>('music-arrange-views', (fields) => {
  const pxPerTick = zoomOf(fields);
  return (pxPerTick && {
    pxPerTick,
    originTick: Math.max(0, numberOr(fields.originTick, 0)),
    scrollY: Math.max(0, numberOr(fields.scrollY, 0)),
  }) as SavedArrangeView | undefined;
});

export interface OpenLanes {
  open: Record<string, string[]>;
  last: Record<string, string[]>;
}

/**
 * One item that is not text drops its whole list: { a: ['x'], b: ['x', 3] } reads as { a: ['x'] }.
 * Empty lists stay.
 */
const textLists = (stored: unknown): Record<string, string[]> =>
  Object.fromEntries(
    Object.entries(fieldsOf(stored) ?? {}).filter(
      (entry): entry is [string, string[]] =>
        Array.isArray(entry[1]) && entry[1].every((item) => typeof item === 'string'),
    ),
  );

export const openLanes = perProject<OpenLanes>('music-lanes', ({ open, last }) => ({
  open: textLists(open),
  last: textLists(last),
}));
