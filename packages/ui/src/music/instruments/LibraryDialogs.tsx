import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { sizeText } from '../../frame/updates/index.ts';
import { ConfirmDialog, copyText, Modal } from '../../kit/controls/index.ts';
import { type Consent, useInstrumentBrowser } from './browser.ts';
import { libraryErrorText } from './errors.ts';
import { removeConfirmed } from './install.ts';
import { isSecure } from './pack-menu.ts';
import { callLibrary, libraryBridge } from './port.ts';
import { type Restriction, textOf } from './protocol.ts';

const { setState: set } = useInstrumentBrowser;

export const restrictionText = (restriction: Restriction): string =>
  ({
    'non-commercial': () => tx('非商业'),
    'share-alike': () => tx('相同方式共享'),
    'custom-terms': () => tx('自定义条款'),
  })[restriction]?.() ?? restriction;

function TermsDialog({ consent }: { consent: Consent }) {
  const { name, license, terms, downloadBytes, agree } = consent;
  const close = () => set({ consent: null });
  const facts = [license, ...terms.restrictions.map(restrictionText), downloadBytes > 0 && sizeText(downloadBytes)];
  return (
    <Modal title={textOf(name)} onClose={close} width={460}>
      <p className="mu-lib-note">{facts.filter(Boolean).join(' · ')}</p>
      <div className="modal-msg mu-lib-terms">{textOf(terms.summary)}</div>
      <div className="modal-actions">
        {isSecure(terms.url) && (
          <button type="button" className="btn s aside" onClick={() => void libraryBridge()?.openUrl(terms.url)}>
            {tx('条款原文')}
          </button>
        )}
        <button type="button" className="btn s" onClick={close}>
          {tx('取消')}
        </button>
        <button type="button" className="btn p" onClick={() => agree(terms.termsId)}>
          {tx('同意并安装')}
        </button>
      </div>
    </Modal>
  );
}

function RemovePackDialog() {
  const removing = useInstrumentBrowser((state) => state.removing);
  const packs = useInstrumentBrowser((state) => state.packs);
  const audit = useInstrumentBrowser((state) => state.audit);
  if (!removing) return null;
  const { pack, unmount, dependents } = removing;
  const name = packs[pack]?.name ?? pack;
  const uses = audit?.packs.find(({ id }) => id === pack)?.tracks ?? [];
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
        </>
      }
      ok={unmount ? tx('卸下') : isUsed ? tx('仍然卸载') : tx('卸载')}
      danger={!unmount}
      onDone={(confirmed) => {
        if (confirmed) void removeConfirmed();
        else set({ removing: null });
      }}
    />
  );
}

/** Whose sounds the open song uses, and the text that names them. */
function LicenseDialog() {
  const audit = useInstrumentBrowser((state) => state.audit);
  const [credits, setCredits] = useState('');
  useEffect(() => {
    void callLibrary<{ text: string }>('credits', {}, { project: true }).then((answer) =>
      setCredits(answer.ok ? answer.result.text : libraryErrorText(answer.error)),
    );
  }, []);
  const close = () => set({ licenseOpen: false });
  return (
    <Modal title={tx('许可与署名')} onClose={close} width={560}>
      {audit?.exportNotice && <p className="modal-msg">{audit.exportNotice}</p>}
      {audit?.packs.length === 0 && <p className="modal-msg">{tx('这首歌还没有用到音色')}</p>}
      <ul className="mu-lib-licenses">
        {audit?.packs.map(({ id, name, license, restrictions, tracks }) => (
          <li key={id}>
            <strong>{name}</strong>
            <span>{[license, ...restrictions.map(restrictionText)].join(' · ')}</span>
            <small>{tracks.map((track) => track.name).join(tx('、'))}</small>
          </li>
        ))}
      </ul>
      {credits && <pre className="mu-lib-credits">{credits}</pre>}
      <div className="modal-actions">
        <button type="button" className="btn s aside" disabled={!credits} onClick={() => void copyText(credits)}>
          {tx('复制署名文本')}
        </button>
        <button type="button" className="btn p" onClick={close}>
          {tx('关闭')}
        </button>
      </div>
    </Modal>
  );
}

function FailureDialog() {
  const note = useInstrumentBrowser((state) => state.failNote);
  const name = useInstrumentBrowser(({ packs }) => (note ? (packs[note.pack]?.name ?? note.pack) : ''));
  if (!note) return null;
  const close = () => set({ failNote: null });
  return (
    <Modal title={name} onClose={close}>
      <p className="modal-msg">{libraryErrorText(note.error)}</p>
      <div className="modal-actions">
        <button type="button" className="btn p" onClick={close}>
          {tx('关闭')}
        </button>
      </div>
    </Modal>
  );
}

/** What the library asks and tells over the whole screen. */
export function LibraryDialogs() {
  const consent = useInstrumentBrowser((state) => state.consent);
  const licenseOpen = useInstrumentBrowser((state) => state.licenseOpen);
  return (
    <>
      {consent && <TermsDialog consent={consent} />}
      <RemovePackDialog />
      <FailureDialog />
      {licenseOpen && <LicenseDialog />}
    </>
  );
}
