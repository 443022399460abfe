import { tx } from '@lumivane/core/i18n';
import { ChevronLeft } from 'lucide-react';
import type { AppState } from './app-state.ts';
import { useAppStore } from './app-store.ts';
import { availableModes } from './modes.ts';

const openSet = (app: AppState) =>
  app.mode === 'reading' && app.screen === 'set' && app.set !== null ? app.vault?.sets.get(app.set) : undefined;

/** The name of the open set, else of the library or of the mode that shows something else. */
export function placeName(app: AppState): string {
  const set = openSet(app);
  if (set) return set.meta.name;
  const mode = availableModes(app).find(({ id }) => id === app.mode && id !== 'reading');
  return mode?.label() ?? app.vaultName;
}

/** What is open: the library, one of its sets with the way back from it, or another mode. */
export function Place() {
  useAppStore((app) => app.rev);
  const library = useAppStore((app) => app.vaultName);
  const goLibrary = useAppStore((app) => app.goLibrary);
  const inSet = useAppStore((app) => openSet(app) !== undefined);
  const name = useAppStore(placeName);
  return (
    <div className="tb-place">
      {inSet && (
        <button type="button" className="tb-back" onClick={goLibrary} title={tx('回到书库')}>
          <ChevronLeft size={16} aria-hidden />
          <span>{library}</span>
        </button>
      )}
      <h1>{name}</h1>
    </div>
  );
}
