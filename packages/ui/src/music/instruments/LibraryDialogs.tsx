/*
 * Holds the dialogs that the library opens over the whole screen, each shown while its part of the
 * shared store is set. Terms are answered through a callback carried by the consent, while a
 * removal is read from the store and confirmed through install.ts. Mounting LibraryDialogs also
 * starts the library, so that happens without the panel being open.
 */
import { translated, tx } from '@lumivane/core/i18n';
import type { LibraryPack, PackDetails } from '@lumivane/core/music';
import { useEffect } from 'react';
import { sizeText } from '../../frame/updates/index.ts';
import { ConfirmDialog, Modal } from '../../kit/controls/index.ts';
import { useMissingCapability } from '../session/index.ts';
import { type Consent, useInstrumentBrowser } from './browser.ts';
import { ChangedSourceDialog, FailureDialog } from './FailureDialog.tsx';
import { removeConfirmed } from './install.ts';
import { LicenseDialog } from './LicenseDialog.tsx';
import { startInstrumentLibrary } from './library.ts';
import { isSecure, openPage } from './port.ts';
import { hostedText, Rights } from './rights.tsx';

const { setState: set } = useInstrumentBrowser;

/**
 * Closing and cancelling both answer false, and only the agree button answers true, so whoever
 * asked gets a reply on each of these ways out. Opening the original terms answers nothing and
 * leaves the dialog up.
 */
function TermsDialog({ consent }: { consent: Consent }) {
  const { name, license, terms, downloadBytes, from, answer } = consent;
  const refuse = () => answer(false);
  return (
    <Modal title={translated(name)} onClose={refuse} width={460}>
      <p className="mu-lib-facts">
        <Rights tier={3} license={license} restrictions={terms.restrictions} />
        {downloadBytes > 0 && <span>{tx('下载 {n}', { n: sizeText(downloadBytes) })}</span>}
        {from && (
          <span>
            {tx('来自')} {hostedText(from)}
          </span>
        )}
      </p>
      <div className="modal-msg mu-lib-terms">{translated(terms.summary)}</div>
      <div className="modal-actions">
        {isSecure(terms.url) && (
          <button type="button" className="btn s aside" onClick={() => openPage(terms.url)}>
            {tx('条款原文')}
          </button>
        )}
        <button type="button" className="btn s" onClick={refuse}>
          {tx('取消')}
        </button>
        <button type="button" className="btn p" onClick={() => answer(true)}>
          {tx('同意并安装')}
        </button>
      </div>
    </Modal>
  );
}

/** Whether a pack could only be had again by hand. */
const isByHand = ({ status, manual, source }: LibraryPack & Partial<PackDetails>): boolean =>
  status.state === 'manual' || !!manual || !source.available;

/**
 * Asks before a pack is unmounted or uninstalled, and lists the packs and tracks that depend on
 * it. Unmounting is shown as harmless, since the files stay where they are; for an uninstall the
 * dialog also warns if the pack would have to be downloaded by hand again.
 */
function RemovePackDialog() {
  const removing = useInstrumentBrowser((state) => state.removing);
  const packs = useInstrumentBrowser((state) => state.packs);
  const audit = useInstrumentBrowser((state) => state.audit);
  if (!removing) return null;
  const { pack, unmount, dependents } = removing;
  const known = packs[pack];
  const name = known?.name ?? pack;
  // The page for a manual download goes before the homepage. Either may be missing, and the button
  // appears only if isSecure accepts the result.
  const page = known?.manual?.pageUrl ?? known?.homepage;
  // Until there is an audit, or if it does not list the pack, no tracks are named.
  const uses = audit?.packs.find(({ id }) => id === pack)?.tracks ?? [];
  // Keyed by id, so a track that is listed twice is named once, while two tracks that share the
  // name 'Bass' both appear.
  const tracks = [...new Map(uses.map((track) => [track.id, track.name])).values()];
  const isUsed = dependents.length + tracks.length > 0;
  return (
    <ConfirmDialog
      title={unmount ? tx('卸下「{name}」？', { name }) : tx('卸载「{name}」？', { name })}
      message={
        <>
          {unmount && <p>{tx('文件留在原处。')}</p>}
          {dependents.length > 0 && (
            <p>
              {tx('这些包依赖它')}
              {tx('：')}
              {dependents.map((id) => packs[id]?.name ?? id).join(tx('、'))}
            </p>
          )}
          {tracks.length > 0 && (
            <p>
              {tx('用着它的轨道')}
              {tx('：')}
              {tracks.join(tx('、'))}
            </p>
          )}
          {!unmount && known && isByHand(known) && (
            <p>
              {tx('以后再要用它，得自己下载。')}
              {isSecure(page) && (
                <button type="button" className="btn s" onClick={() => openPage(page)}>
                  {tx('打开下载页')}
                </button>
              )}
            </p>
          )}
        </>
      }
      ok={unmount ? tx('卸下') : isUsed ? tx('仍然卸载') : tx('卸载')}
      danger={!unmount}
      onDone={(confirmed) => {
        // On confirmation the removal must still be in the store, because removeConfirmed takes no
        // arguments. Cancelling just clears it.
        if (confirmed) void removeConfirmed();
        else set({ removing: null });
      }}
    />
  );
}

/** What the library asks and tells over the whole screen. */
export function LibraryDialogs() {
  const missing = useMissingCapability('library');
  // Tracks show what they lack, and agents ask for sounds, also while the library is closed.
  useEffect(() => {
    // LibraryPanel makes the same call when it mounts, so starting has to tolerate being repeated.
    if (!missing) startInstrumentLibrary();
  }, [missing]);
  const consent = useInstrumentBrowser((state) => state.consent);
  const licenseOpen = useInstrumentBrowser((state) => state.licenseOpen);
  return (
    <>
      {consent && <TermsDialog key={consent.terms.termsId} consent={consent} />}
      <RemovePackDialog />
      <FailureDialog />
      <ChangedSourceDialog />
      {licenseOpen && <LicenseDialog />}
    </>
  );
}
