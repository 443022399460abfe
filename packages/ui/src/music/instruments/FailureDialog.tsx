/*
 * Holds the two dialogs that follow a failed install, each opened and closed by a field of the
 * browser store. FailureDialog shows while failNote is set and leaves the remedies to
 * FailureActions. One of those sets forgetting, which brings up ChangedSourceDialog to ask whether
 * a changed download should be accepted. Just a confirmed answer there starts the recheck.
 */
import { fromEnglish, tx } from '@lumivane/core/i18n';
import type { LibraryError } from '@lumivane/core/music';
import { ConfirmDialog, Modal } from '../../kit/controls/index.ts';
import { useInstrumentBrowser } from './browser.ts';
import { libraryErrorText } from './errors.ts';
import { FailureActions } from './FailureActions.tsx';
import { recheckChangedSource } from './recheck.ts';

const { setState: set } = useInstrumentBrowser;

/** Why a pack could not be installed, and what helps. */
export function FailureDialog() {
  const note = useInstrumentBrowser((state) => state.failNote);
  const name = useInstrumentBrowser(({ packs }) => (note ? (packs[note.pack]?.name ?? note.pack) : ''));
  // Finds the pack's current job. It is handed to FailureActions just while it is still failed, so
  // a job that has moved on isn't resumed or cancelled from here.
  const job = useInstrumentBrowser(({ jobs, jobByPack }) => (note ? jobs[jobByPack[note.pack]] : undefined));
  if (!note) return null;
  const { error } = note;
  const close = () => set({ failNote: null });
  return (
    <Modal title={name} onClose={close}>
      <p className="modal-msg">{libraryErrorText(error)}</p>
      {error.message && (
        <details className="mu-lib-raw">
          <summary>{tx('详情')}</summary>
          {fromEnglish(error.message)}
        </details>
      )}
      <div className="modal-actions">
        <button type="button" className="btn s" onClick={close}>
          {tx('关闭')}
        </button>
        <FailureActions spot={note} error={error} job={job?.state === 'failed' ? job : undefined} onChoice={close} />
      </div>
    </Modal>
  );
}

/**
 * Matches whole runs of 32 to 64 hexadecimal digits in either case; the word boundaries keep it
 * from cutting a piece out of a longer run.
 */
const DIGEST = /\b[\da-f]{32,64}\b/gi;
/**
 * The dialog shows this many leading characters and keeps the full digest in the tooltip.
 */
const SHOWN = 16;

/** The digests of the verified and of the new download, where the host names both. */
function digestsOf({ message, detail = {} }: LibraryError): [expected: string, received: string] | null {
  const { expected, received } = detail;
  // The structured detail is preferred, but it needs both values as text.
  if (typeof expected === 'string' && typeof received === 'string') return [expected, received];
  // Otherwise the first two digests in the message are taken, read as expected and then received.
  // With fewer than two the result is null, and the dialog leaves out the comparison.
  const [first, second] = message.match(DIGEST) ?? [];
  return first && second ? [first, second] : null;
}

/** Only the user can say whether a download that has changed is a new version. */
export function ChangedSourceDialog() {
  const forgetting = useInstrumentBrowser((state) => state.forgetting);
  const packs = useInstrumentBrowser((state) => state.packs);
  if (!forgetting) return null;
  const { pack, entry, error } = forgetting;
  const digests = digestsOf(error);
  return (
    <ConfirmDialog
      title={tx('「{name}」：文件和上次核对的不一致', { name: packs[pack]?.name ?? pack })}
      message={
        <>
          <p>{tx('可能是原作者出了新版，也可能被替换过。先去原作者主页确认是新版，再继续。')}</p>
          {digests && (
            <dl className="mu-lib-digests">
              <dt>{tx('上次核对')}</dt>
              <dd title={digests[0]}>{digests[0].slice(0, SHOWN)}</dd>
              <dt>{tx('这次下载')}</dt>
              <dd title={digests[1]}>{digests[1].slice(0, SHOWN)}</dd>
            </dl>
          )}
        </>
      }
      ok={tx('我已确认是新版，重新核对')}
      danger
      onDone={(confirmed) => {
        // Either answer closes the dialog. The pack and entry were read from the state beforehand,
        // so clearing it doesn't affect the recheck.
        set({ forgetting: null });
        if (confirmed) void recheckChangedSource({ pack, ...(entry !== undefined && { entry }) });
      }}
    />
  );
}
