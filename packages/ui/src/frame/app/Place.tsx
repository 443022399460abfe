import { tx } from '@lumivane/core/i18n';
import { ChevronLeft } from 'lucide-react';
import type { AppState } from './app-state.ts';
import { useAppStore } from './app-store.ts';
import { availableModes } from './modes.ts';

/** The name of the mode, unless it is the reading one. */
const otherMode = (app: AppState) =>
  availableModes(app)
    .find(({ id }) => id === app.mode && id !== 'reading')
    ?.label();

/** What is open: the library, one of its sets with the way back from it, or another mode. */
export function Place() {
  useAppStore((app) => app.rev);
  const library = useAppStore((app) => app.vaultName);
  const goLibrary = useAppStore((app) => app.goLibrary);
  const set = useAppStore((app) =>
    app.mode === 'reading' && app.screen === 'set' && app.set !== null ? app.vault?.sets.get(app.set) : undefined,
  );
  const mode = useAppStore(otherMode);
  return (
    <div className="tb-place">
      {set && (
        <button type="button" className="tb-back" onClick={goLibrary} title={tx('回到书库')}>
          <ChevronLeft size={16} aria-hidden />
          <span>{library}</span>
        </button>
      )}
      <h1>{set ? set.meta.name : (mode ?? library)}</h1>
    </div>
  );
}
