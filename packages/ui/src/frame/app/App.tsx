import { tx } from '@lumivane/core/i18n';
import { useEffect, useLayoutEffect, useState } from 'react';
import { ActionSheet, ErrorBoundary } from '../../kit/controls/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { useAppStore } from './app-store.ts';
import { Boundary } from './Boundary.tsx';
import { FailureNotice } from './FailureNotice.tsx';
import { Inspector } from './Inspector.tsx';
import { ImageMenu } from './image-menu.tsx';
import { LoadErrorScreen } from './LoadErrorScreen.tsx';
import { MainArea } from './MainArea.tsx';
import { Sidebar } from './Sidebar.tsx';
import { UnsavedNotice } from './saving/UnsavedNotice.tsx';
import { WritingNotice } from './saving/WritingNotice.tsx';
import { useSettingsPages } from './settings/registry.ts';
import { SettingsPage } from './settings/SettingsPage.tsx';
import { startFrame } from './start.ts';
import { TitleBar } from './TitleBar.tsx';
import { Toast } from './Toast.tsx';
import { UndoConflictDialog } from './undo/UndoConflictDialog.tsx';
import { useViews, type View } from './views.ts';

/** The root of a library window. */
export function App({ platform }: { platform: Platform }) {
  const [onShown, setOnShown] = useState<() => void>();
  // Before the first paint, so that the page never shows in another look than the chosen one.
  useLayoutEffect(() => startFrame(platform, (onShown) => setOnShown(() => onShown)), [platform]);
  useEffect(() => onShown?.(), [onShown]);
  const loadError = useAppStore((app) => app.loadError);
  const isOpen = useAppStore(({ platform, vault }) => platform?.shell === 'desktop' && vault !== null);
  if (loadError !== null)
    return (
      <>
        <LoadErrorScreen error={loadError} />
        <UnsavedNotice />
      </>
    );
  if (!onShown && !isOpen) return <Opening />;
  return (
    <>
      <ErrorBoundary label={tx('窗口')}>
        <Frame isStarted={onShown !== undefined} />
      </ErrorBoundary>
      <UnsavedNotice />
      <FailureNotice />
    </>
  );
}

/** A large library takes a moment; a small one is there before this shows. */
function Opening() {
  // A window that never opens a library has nothing to say.
  const opening = useAppStore((app) => app.platform !== null);
  const [slow, setSlow] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setSlow(true), 500);
    return () => clearTimeout(timer);
  }, []);
  return (
    <div className="opening" role="status">
      {slow && opening ? tx('正在打开书库…') : <FontSample />}
    </div>
  );
}

/** Has the fonts of the library's first view loaded while the library is being read. */
const FontSample = () => (
  <span style={{ visibility: 'hidden' }} aria-hidden>
    {tx('窗口')} <span style={{ fontWeight: 'var(--weight-strong)' }}>{tx('窗口')}</span>
  </span>
);

/** Milliseconds after which a phone fetches the code of layers. They show nothing at first. */
const LAYERS_LATER = 500;

function useLayers(): View[] {
  const layers = useViews('layer');
  const isPhone = useAppStore((app) => app.platform?.viaRemote !== undefined);
  const [all, setAll] = useState(!isPhone);
  useEffect(() => {
    const timer = setTimeout(() => setAll(true), LAYERS_LATER);
    return () => clearTimeout(timer);
  }, []);
  return all ? layers : layers.filter(({ component }) => !('load' in component));
}

/** Before the start is over, only what the first frame needs. */
function Frame({ isStarted }: { isStarted: boolean }) {
  const immersive = useAppStore((app) => app.immersive);
  const settingsOpen = useAppStore((app) => app.settingsOpen);
  const searchOpen = useAppStore((app) => app.searchOpen);
  const mode = useAppStore((app) => app.mode);
  const [search] = useViews('search');
  const [settings] = useSettingsPages();
  const feet = useViews('foot');
  const layers = useLayers();
  return (
    <div
      className={immersive ? 'app immersive' : 'app'}
      data-app-mode={mode}
      data-settings={settingsOpen ? '' : undefined}
    >
      <TitleBar />
      <Sidebar />
      <MainArea />
      <Inspector />
      {feet.length > 0 && (
        <footer className="foot">
          {feet.map((view) => (
            <Boundary key={view.id} view={view} />
          ))}
        </footer>
      )}
      {isStarted && searchOpen && search && <Boundary view={search} />}
      {isStarted && layers.map((view) => <Boundary key={view.id} view={view} />)}
      {settingsOpen && settings && <SettingsPage />}
      <ImageMenu />
      <UndoConflictDialog />
      <ActionSheet />
      <WritingNotice />
      <Toast />
    </div>
  );
}
