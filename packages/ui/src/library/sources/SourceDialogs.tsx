/*
 * Shows the one question the sources list has open, chosen by the kind held in the source dialog
 * store. An answer first clears that store, which takes the dialog away, and then starts the work
 * through `orSay` without waiting for it. A typed link is turned into a full web address before it
 * is saved.
 */
import { tx } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog, lazy, PromptDialog } from '../../kit/controls/index.ts';
import { saveWebLink } from '../cards/index.ts';
import { deleteSourceMessage, deleteSourceWithUndo } from './delete-source.ts';
import { orSay } from './sidebar-commands.ts';
import { askAboutSource, useSourceDialog } from './source-dialog.ts';
import { sourceName } from './source-name.ts';

const NewInkDialog = lazy(async () => ({ default: (await import('../ink/index.ts')).NewInkDialog }));

const close = () => askAboutSource(null);

async function remove(source: SourceEntry): Promise<void> {
  await deleteSourceWithUndo(source.set, source.path, sourceName(source));
}

/** The web address that was typed, also without its beginning. */
function webAddress(typed: string): string | null {
  // Refused here because the URL parser would quietly strip or encode some white space instead of
  // failing.
  if (/\s/.test(typed)) return null;
  const url = URL.parse(/^[a-z][a-z\d+.-]*:\/\//i.test(typed) ? typed : `https://${typed}`);
  const isSite = url && /^https?:$/.test(url.protocol) && /[.:]|^localhost$/.test(url.hostname);
  return isSite ? url.href : null;
}

function addLink(set: string, typed: string): void {
  const address = webAddress(typed);
  if (address) void orSay(() => saveWebLink(set, address));
  else useAppStore.getState().showToast(tx('这不是网页地址：{typed}', { typed }));
}

/** The question that the sources list is asking, if any. Where a source should move to is asked by the shelf. */
export function SourceDialogs() {
  const dialog = useSourceDialog((state) => state.dialog);
  switch (dialog?.kind) {
    case 'link':
      return (
        <PromptDialog
          title={tx('添加网页链接')}
          initial=""
          placeholder="https://"
          ok={tx('添加')}
          onDone={(typed) => {
            close();
            if (typed !== null) addLink(dialog.set, typed);
          }}
        />
      );
    case 'inkbook':
    case 'inkcanvas':
      return <NewInkDialog set={dialog.set} kind={dialog.kind} onClose={close} />;
    case 'remove':
      return (
        <ConfirmDialog
          title={tx('删除「{deleting}」？', { deleting: sourceName(dialog.source) })}
          message={deleteSourceMessage(dialog.source)}
          ok={tx('删除')}
          danger
          onDone={(confirmed) => {
            close();
            if (confirmed) void orSay(() => remove(dialog.source));
          }}
        />
      );
    // Covers no dialog at all and also `move-to-set`, which shares the store but is drawn
    // elsewhere.
    default:
      return null;
  }
}
