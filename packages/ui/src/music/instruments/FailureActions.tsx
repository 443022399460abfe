/*
 * Turns a library error into the buttons that may help with it. libraryErrorView picks the
 * actions, a retry is put in front where it fits, and the choices table gives each action its
 * label and effect. Choosing another location is the exception: it opens a menu of places and
 * installs once one is picked. The storage state feeds both that menu and the amount that cleaning
 * would free.
 */
import { tx } from '@lumivane/core/i18n';
import type { LibraryError, LibraryJob } from '@lumivane/core/music';
import { useEffect, useState } from 'react';
import { sizeText } from '../../frame/updates/index.ts';
import { type MenuItem, PopupMenu } from '../../kit/controls/index.ts';
import { type Spot, useInstrumentBrowser } from './browser.ts';
import { type ErrorAction, libraryErrorView, mayRetry } from './errors.ts';
import { installPack, openManualPage, steerJob } from './install.ts';
import { libraryBridge, openPage, revealLabel } from './port.ts';
import { addPlace, changeStorage, loadStorage, reclaimableIn, useLibraryStorage } from './storage.ts';

interface FailureActionsProps {
  spot: Spot;
  error: LibraryError;
  /** The install that failed; a new one begins without it. */
  job?: LibraryJob;
  /** Called when something was chosen. */
  onChoice?: () => void;
}

/** What helps when something of the library failed. */
export function FailureActions({ spot, error, job, onChoice }: FailureActionsProps) {
  const usage = useLibraryStorage((state) => state.usage);
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const view = libraryErrorView(error, { reclaimable: reclaimableIn(usage) });
  // Without a job there is nothing to resume, so no retry is added on top of the view's own
  // actions. The last condition prevents a second button with the same key.
  const isRetried = job !== undefined && mayRetry(error) && !view.actions.includes('retry');
  const actions: readonly ErrorAction[] = isRetried ? ['retry', ...view.actions] : view.actions;
  const needsPlaces = actions.includes('location');
  // Locations are loaded just when the menu can be opened. The dependency is a boolean because the
  // actions array may be new on each render.
  useEffect(() => {
    if (needsPlaces) void loadStorage();
  }, [needsPlaces]);

  // A failed job is resumed; without one the pack is installed anew.
  const retry = () => void (job ? steerJob('resume', job.id) : installPack(spot));
  const installIn = async (location: string) => {
    // The failed job is cancelled, and that is awaited, before the pack starts again elsewhere.
    // Otherwise two jobs for one pack could overlap.
    if (job) await steerJob('cancel', job.id);
    await installPack(spot, location);
  };
  const choices: Record<ErrorAction, { label: string; run: () => void }> = {
    retry: { label: tx('重试'), run: retry },
    consent: { label: tx('看条款'), run: () => void installPack(spot) },
    location: { label: tx('改存放位置'), run: () => {} },
    clean: {
      label: tx('清理 {n}', { n: sizeText(reclaimableIn(usage)) }),
      // The retry depends on the clean-up reporting success, since without the freed space it
      // would meet the same failure.
      run: () => void changeStorage('clean', { downloads: false }).then((cleaned) => cleaned && retry()),
    },
    reveal: {
      label: revealLabel(),
      run: () => void libraryBridge()?.reveal(String(error.detail?.path)),
    },
    homepage: { label: tx('原作者主页'), run: () => openPage(error.homepage) },
    forget: {
      label: tx('重新核对…'),
      // Nothing is forgotten yet. This fills the state from which ChangedSourceDialog asks for
      // confirmation.
      run: () => useInstrumentBrowser.setState({ forgetting: { ...spot, error } }),
    },
    wholePack: { label: tx('改装整包'), run: () => void installPack({ pack: spot.pack }) },
    openPage: { label: tx('打开下载页'), run: () => openManualPage(spot, error) },
  };
  // Unavailable locations are left out. If none remain, the menu holds just the entry for adding
  // one, without a separator.
  const places = (usage?.locations ?? [])
    .filter(({ available }) => available)
    .map(
      ({ id, path, freeBytes }): MenuItem => ({
        id,
        label: freeBytes === null ? path : `${path} · ${tx('剩余 {n}', { n: sizeText(freeBytes) })}`,
        run: () => {
          onChoice?.();
          void installIn(id);
        },
      }),
    );
  const addOther: MenuItem = {
    id: 'add',
    label: tx('添加位置…'),
    run: () =>
      void addPlace().then((added) => {
        // Backing out of adding a place leaves everything as it was, and onChoice isn't called, so
        // a surrounding dialog stays open.
        if (!added) return;
        onChoice?.();
        void installIn(added.id);
      }),
  };
  return (
    <>
      {actions.map((action) => (
        <button
          key={action}
          type="button"
          className="btn s"
          data-act={action}
          aria-haspopup={action === 'location' ? 'menu' : undefined}
          onClick={({ currentTarget }) => {
            // Opening the menu isn't a choice yet. Calling onChoice here would let FailureDialog
            // close and take the menu with it.
            if (action === 'location') {
              const { left, bottom } = currentTarget.getBoundingClientRect();
              setMenu({ x: left, y: bottom + 2 });
              return;
            }
            onChoice?.();
            choices[action].run();
          }}
        >
          {choices[action].label}
        </button>
      ))}
      {menu && (
        <PopupMenu
          {...menu}
          label={tx('改存放位置')}
          items={[...places, ...(places.length > 0 ? [{ separator: true as const }] : []), addOther]}
          onClose={() => setMenu(null)}
        />
      )}
    </>
  );
}
