import type { Insert, StripRow, TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import type { ComponentType } from 'react';
import type { MenuItem } from '../../kit/controls/index.ts';
import { cancelDrags, isDragging } from '../../kit/drag/index.ts';
import type { DialogRecord, EditorTab, KeyArea } from '../state/index.ts';

export { InspectorFold } from './InspectorFold.tsx';

interface Placed {
  id: string;
  /** Smaller comes first; 0 when left out. */
  order?: number;
}

interface Register<T extends Placed> {
  add(entry: T): void;
  all(): readonly T[];
}

/** Where features put what others show. They register when music mode loads, before anything is drawn. */
function register<T extends Placed>(): Register<T> {
  let entries: T[] = [];
  return {
    add(entry) {
      const others = entries.filter(({ id }) => id !== entry.id);
      entries = [...others, entry].sort((a, b) => (a.order ?? 0) - (b.order ?? 0));
    },
    all: () => entries,
  };
}

interface WithProject {
  project: ProjectClient;
}

/** The arrangement itself: ruler, heads and lanes. It stands there, empty, while a song is still being opened. */
export const lanesView = register<Placed & { component: ComponentType<{ project: ProjectClient | null }> }>();

/** Tabs of the panel below the lanes. */
export const editorTabs = register<
  Placed & {
    id: EditorTab;
    label: () => string;
    component: ComponentType<WithProject>;
    /** Whether it is offered now; always when left out. */
    when?: (project: ProjectClient) => boolean;
  }
>();

/** Sections of the inspector, for the selected track. */
export const inspectorSections = register<
  Placed & { component: ComponentType<WithProject & { track: TrackRow; strip: StripRow | undefined }> }
>();

/** Controls in the head of each track. */
export const headParts = register<Placed & { component: ComponentType<WithProject & { track: TrackRow }> }>();

interface LaneProps extends WithProject {
  trackId: string;
  /** The lane's key, as `useAutomationLanes` has it. */
  lane: string;
}

/** The open lanes: each in its band below its track, and its head beside it. The first that has a lane's key draws it. */
export const laneBands = register<
  Placed & {
    has: (lane: string) => boolean;
    band: ComponentType<LaneProps & { width: number }>;
    head: ComponentType<LaneProps>;
  }
>();

/** Controls in the corner between the heads and the ruler. */
export const cornerParts = register<Placed & { component: ComponentType }>();

export const laneBandOf = (lane: string) => laneBands.all().find(({ has }) => has(lane));

/** Layers over the lanes, as large as what is to be seen of them; and over the ruler. */
export const lanesLayers = register<Placed & { component: ComponentType<WithProject> }>();
export const rulerLayers = register<Placed & { component: ComponentType<WithProject> }>();

/** Below the piano roll: the choice of a lane, and the lanes that the roll doesn't draw itself. */
export const rollLanes = register<
  Placed & {
    picker: ComponentType<WithProject & { trackId: string }>;
    /** Its colours come from the probes within `probes`. */
    lane: ComponentType<WithProject & { trackId: string; probes: HTMLElement }>;
  }
>();

/** More of the piano roll: over its notes, over the lane below them, and beside the choice of that lane. */
export const rollParts = register<
  Placed & {
    where: 'notes' | 'lane' | 'picker';
    /** Colours come from the probes within `probes`. */
    component: ComponentType<WithProject & { trackId: string; probes: HTMLElement }>;
  }
>();

/** Controls of the piano roll's toolbar. */
export const rollTools = register<Placed & { component: ComponentType<WithProject & { trackId: string }> }>();

/** Controls of the transport bar. */
export const transportParts = register<Placed & { component: ComponentType<WithProject> }>();

/** What the insert list says of an effect, beside its name. */
export const insertLabels = register<Placed & { label: (insert: Insert) => string | undefined }>();

/** The music dialogs, by the kind of their record. */
export const dialogs = register<
  Placed & { component: ComponentType<WithProject & { dialog: DialogRecord; onClose: () => void }> }
>();

/** Where a song can go: what its part of the delivery dialog shows, and the button that starts it. */
export const deliveryTargets = register<
  Placed & {
    label: () => string;
    /** Why it can't be chosen now. */
    missing?: () => string | null;
    component: ComponentType<WithProject>;
    action: ComponentType<WithProject>;
  }
>();

/** What to know before a song leaves, above all targets. */
export const deliveryNotes = register<Placed & { component: ComponentType<WithProject> }>();

/** Entries of the project's menu. */
export const projectMenu = register<Placed & { items: (project: ProjectClient) => MenuItem[] }>();

/** Entries of a track's menu. */
export const trackMenu = register<Placed & { items: (project: ProjectClient, track: TrackRow) => MenuItem[] }>();

/** Entries of the menu of a bus, or of the master. */
export const busMenu = register<Placed & { items: (project: ProjectClient, stripId: string) => MenuItem[] }>();

/** Entries of a clip's menu; a clip has notes or sound. */
export const clipMenu = register<
  Placed & { items: (project: ProjectClient, clip: { id: string; trackId: string; audio: boolean }) => MenuItem[] }
>();

/** Panels beside the lanes: the library, the inspector, and what the AI panel shows. */
export const sidePanels = register<
  Placed & { id: 'library' | 'inspector' | 'ai'; component: ComponentType<WithProject> }
>();

/** More pages of the library's panel, beside its instruments. */
export const libraryPages = register<Placed & { label: () => string; component: ComponentType<WithProject> }>();

/** More pages of the AI panel, beside its conversations. */
export const aiPages = register<Placed & { label: () => string; component: ComponentType<WithProject> }>();

/** What lies over all views whenever its own store says so, such as dialogs. */
export const overlays = register<Placed & { component: ComponentType<WithProject> }>();

/** Something under the pointer that undo and Escape take back before anything else. */
export interface Gesture {
  running(): boolean;
  cancel(): void;
}
export const gestures = register<Placed & Gesture>();
gestures.add({ id: 'drag', order: -1, running: isDragging, cancel: cancelDrags });

/** Cancels the first running gesture; tells whether there was one. */
export function cancelGesture(): boolean {
  const running = gestures.all().find((gesture) => gesture.running());
  running?.cancel();
  return running !== undefined;
}

/** Who may take a key while its area has the keyboard, or at any time without one. Answers whether it took the key. */
export const keyOwners = register<
  Placed & { area?: KeyArea; take: (event: KeyboardEvent) => boolean; takeUp?: (event: KeyboardEvent) => void }
>();

/** Cards of the song's plan, below those of its stages. */
export const planCards = register<Placed & { component: ComponentType<WithProject> }>();
