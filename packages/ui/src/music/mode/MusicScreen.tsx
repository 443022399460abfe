import './music.css';
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type CSSProperties, type RefObject, useDeferredValue, useEffect, useRef, useState } from 'react';
import { keepRoom, Segments } from '../../kit/controls/index.ts';
import { MusicDialogRouter } from '../dialogs/index.ts';
import { installMusicKeys } from '../keys/index.ts';
import { MusicPanel } from '../panels/index.ts';
import { aiPages, editorTabs, lanesView, libraryPages, overlays, sidePanels } from '../places/index.ts';
import { installMusicUndo, musicClient, resumeMusicProject, useMusicSession } from '../session/index.ts';
import {
  AI_PANEL,
  EDITORS,
  INSPECTOR,
  LIBRARY,
  showPanel,
  showPanelPage,
  usePanelPages,
  usePanels,
} from '../state/index.ts';
import { EngineFailure } from './EngineFailure.tsx';
import { MusicEmptyState } from './MusicEmptyState.tsx';
import { TransportBar } from './TransportBar.tsx';

interface PanelProps {
  /** Null while the song is still being opened. */
  project: ProjectClient | null;
  /** Until then a panel only keeps its place. */
  filled: boolean;
}

function Editors({ project, filled }: PanelProps) {
  const tab = usePanels((panels) => panels.editorTab);
  const height = usePanels((panels) => panels.editorsH);
  const tabs = editorTabs.all().filter(({ when }) => !when || (project && when(project)));
  const shown = tabs.find(({ id }) => id === tab) ?? tabs[0];
  if (!shown) return null;
  const { component: Editor } = shown;
  const head = (
    <Segments
      label={tx('编辑器')}
      value={shown.id}
      options={tabs.map(({ id, label }) => ({ value: id, label: label(), title: label() }))}
      onChange={(editorTab) => usePanels.setState({ editorTab })}
    />
  );
  return (
    <MusicPanel
      id="editors"
      title={tx('编辑器')}
      head={head}
      size={height}
      min={EDITORS.min}
      max={EDITORS.max}
      edge="top"
      onSize={(editorsH) => usePanels.setState({ editorsH })}
      onClose={() => showPanel('editors', false)}
    >
      {filled && project && <Editor project={project} />}
    </MusicPanel>
  );
}

const SIDES = {
  library: { title: () => tx('资源库'), size: 'libraryW', bounds: LIBRARY, edge: 'right' },
  inspector: { title: () => tx('检查器'), size: 'inspectorW', bounds: INSPECTOR, edge: 'left' },
  ai: { title: () => tx('AI'), size: 'aiW', bounds: AI_PANEL, edge: 'left' },
} as const;

/** Panels with several pages, and what their own one is called among them. */
const MORE_PAGES: Partial<Record<keyof typeof SIDES, { first: () => string; pages: typeof libraryPages }>> = {
  library: { first: () => tx('乐器'), pages: libraryPages },
  ai: { first: () => tx('对话'), pages: aiPages },
};

function SidePanel({ id, project, filled }: PanelProps & { id: keyof typeof SIDES }) {
  const { title, size, bounds, edge } = SIDES[id];
  const width = usePanels((panels) => panels[size]);
  const page = usePanelPages((shownPages) => shownPages[id]);
  const panel = sidePanels.all().find((entry) => entry.id === id);
  const more = MORE_PAGES[id];
  const own = panel ? [{ ...panel, label: more?.first ?? title }] : [];
  const pages = [...own, ...(more?.pages.all() ?? [])];
  const shown = pages.find((entry) => entry.id === page) ?? pages[0];
  if (!shown) return null;
  const { component: Content } = shown;
  const head = pages.length > 1 && (
    <Segments
      label={title()}
      value={shown.id}
      options={pages.map((entry) => ({ value: entry.id, label: entry.label(), title: entry.label() }))}
      onChange={(next) => showPanelPage(id, next)}
    />
  );
  return (
    <MusicPanel
      id={id}
      title={title()}
      head={head || undefined}
      size={width}
      min={bounds.min}
      max={bounds.max}
      edge={edge}
      onSize={(next) => usePanels.setState({ [size]: Math.min(next, widest(id)) })}
      onClose={() => showPanel(id, false)}
    >
      {filled && project && <Content project={project} />}
    </MusicPanel>
  );
}

/** Whether all of the song has come; its notes follow the lanes. What begins with a look at them must not begin before. */
function useIsWhole(project: ProjectClient | null): boolean {
  const [whole, setWhole] = useState<ProjectClient | null>(null);
  useEffect(() => {
    const look = () => {
      if (project?.status !== 'resyncing') setWhole(project);
    };
    look();
    return project?.onStatus(look);
  }, [project]);
  return project !== null && whole === project;
}

/** In pixels, what the lanes keep between the track heads and the side panels. */
const LANES = 360;

const isPanelOpen = (panel: keyof typeof SIDES): boolean => usePanels.getState().panels[panel];

/** What the side panels may take together. */
const roomOf = (body: Element): number => body.clientWidth - usePanels.getState().headersW - LANES;

/** How wide a panel can be made beside the others. */
function widest(id: keyof typeof SIDES): number {
  const body = document.querySelector('.mu-body');
  const others = Object.entries(SIDES).flatMap(([panel, { size }]) =>
    panel !== id && isPanelOpen(panel as typeof id) ? usePanels.getState()[size] : [],
  );
  const room = body ? roomOf(body) - others.reduce((sum, width) => sum + width, 0) : Number.POSITIVE_INFINITY;
  return Math.max(SIDES[id].bounds.min, room);
}

/** For the element that holds the lanes and what stands beside them. */
function useRoomForLanes(): RefObject<HTMLDivElement | null> {
  const body = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = body.current;
    if (!element) return;
    const settle = keepRoom<keyof typeof SIDES>({
      panels: ['library', 'inspector', 'ai'],
      room: () => roomOf(element),
      width: (panel) => usePanels.getState()[SIDES[panel].size],
      isOpen: isPanelOpen,
      setOpen: (changed) => usePanels.setState(({ panels }) => ({ panels: { ...panels, ...changed } })),
    });
    const sizes = new ResizeObserver(settle);
    sizes.observe(element);
    const stop = usePanels.subscribe((now, before) => now.panels !== before.panels && settle());
    return () => {
      stop();
      sizes.disconnect();
    };
  }, []);
  return body;
}

function Workspace({ project }: { project: ProjectClient | null }) {
  const layout = usePanels(({ panels }) => panels);
  const headsW = usePanels(({ headersW }) => headersW);
  const [lanes] = lanesView.all();
  // The lanes come first; what stands around them is drawn a moment later.
  const filled = useDeferredValue(useIsWhole(project), false);
  const panel = { project, filled };
  const body = useRoomForLanes();
  return (
    <>
      {filled && project ? <TransportBar project={project} /> : <div className="mu-transport" />}
      <div ref={body} className="mu-body" style={{ '--mu-kept': `${headsW + LANES}px` } as CSSProperties}>
        {layout.library && <SidePanel id="library" {...panel} />}
        <div className="mu-middle">
          <div className="mu-main">{lanes && <lanes.component project={project} />}</div>
          {layout.editors && <Editors {...panel} />}
        </div>
        {layout.inspector && <SidePanel id="inspector" {...panel} />}
        {layout.ai && <SidePanel id="ai" {...panel} />}
      </div>
      <MusicDialogRouter />
      {filled && project && overlays.all().map(({ id, component: Overlay }) => <Overlay key={id} project={project} />)}
    </>
  );
}

/** Another number for each song, which it has from the moment that it begins to open. */
function useSongNumber(project: ProjectClient | null): number {
  const [known, setKnown] = useState({ project, number: 0 });
  if (known.project === project) return known.number;
  const number = known.project ? known.number + 1 : known.number;
  setKnown({ project, number });
  return number;
}

/** Most songs are there by then: until then what showed before stays, since to draw that one waits holds up the song. */
const PATIENCE_MS = 200;

/** Whether it shows that a song is being opened. */
function useIsWaiting(opening: boolean): boolean {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    if (!opening) return;
    // Without an engine nothing shows yet that could stay.
    const patience = useMusicSession.getState().conn === 'ready' ? PATIENCE_MS : 0;
    const timer = setTimeout(setLate, patience, true);
    return () => {
      clearTimeout(timer);
      setLate(false);
    };
  }, [opening]);
  return opening && isLate;
}

/** Music mode: the open song, or the way to one. */
export function MusicScreen() {
  const project = useMusicSession((session) => session.project);
  const opening = useMusicSession((session) => session.opening);
  const hasEngine = useMusicSession((session) => session.conn === 'ready');
  const hasFailed = useMusicSession((session) => session.conn === 'failed');
  const isWaiting = useIsWaiting(opening) && hasEngine;
  const song = useSongNumber(project);
  const isOpen = project !== null || isWaiting;
  // It stands unseen before there is a song, which then comes sooner.
  const isPrepared = useDeferredValue(hasEngine, false);
  useEffect(() => {
    musicClient();
    void resumeMusicProject();
    const ends = [installMusicKeys(), installMusicUndo()];
    return () => {
      for (const end of ends) end();
    };
  }, []);
  return (
    <div className="mu-screen">
      {!isOpen && <MusicEmptyState />}
      {(isOpen || isPrepared) && (
        <div className="mu-work" inert={!isOpen}>
          <Workspace key={song} project={project} />
        </div>
      )}
      {isWaiting && !project && <div className="mu-empty" aria-busy />}
      {project && hasFailed && <EngineFailure over />}
    </div>
  );
}
