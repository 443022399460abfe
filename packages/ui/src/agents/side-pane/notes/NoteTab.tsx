/*
 * Edits a note of the library in a pane tab. NoteTab gets a draft for the note, and Note binds the
 * editor to it: typing goes into the draft, whose value and saved state come back through its
 * subscription. Once saved, the heading of the text becomes the title of the tab and of the note's
 * record. Changes to the file from elsewhere reach the editor through the draft too, and the
 * history is laid over an editor that stays mounted but inert.
 */
import type { EditorView } from '@codemirror/view';
import { tx } from '@lumivane/core/i18n';
import { baseName, type Vault } from '@lumivane/core/library';
import { Download, Ellipsis, History, Paperclip, Trash2 } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { exporting, saveBytes, useAppStore, useFilesChanged } from '../../../frame/app/index.ts';
import {
  ConfirmDialog,
  IconButton,
  MenuButton,
  type MenuItem,
  mayTakeFocus,
  PaneWaiting,
} from '../../../kit/controls/index.ts';
import { NoteEditor } from '../../../text/editor/index.ts';
import { addAttachments, attempt, draftOf, focusComposer, newAttachment } from '../../composer/index.ts';
import { isNewRequest, type PaneTabProps, parseLibraryArg, uncoverChat, updatePaneTab } from '../../pane-tabs/index.ts';
import { useAnswer } from '../../thread/index.ts';
import { PaneNotice } from '../rows.tsx';
import { currentNoteText } from './context.ts';
import { loadDraft, type NoteDraft, openDraft } from './drafts.ts';
import { NoteHistory } from './NoteHistory.tsx';
import './notes.css';
import { headingOf, movedNote, nameOf, recordNote } from './notes.ts';

const downloadNote = (ref: string): Promise<void> =>
  exporting(async () => {
    // Goes by the note's reference and not by the editor's value, so it needs no mounted editor;
    // null means that there is no text to save.
    const text = await currentNoteText(ref);
    if (text === null) throw new Error(tx('读不出这个文件'));
    await saveBytes(baseName(ref), new TextEncoder().encode(text));
  });

function attachNote(chatKey: string, ref: string, title: string): void {
  // A note is attached once per draft message. A second click only brings the composer into view
  // and focuses it.
  const attached = draftOf(chatKey).attachments.some(({ path }) => path === ref);
  if (!attached) addAttachments(chatKey, [newAttachment({ kind: 'note', name: title, path: ref })]);
  uncoverChat(chatKey);
  focusComposer(chatKey);
}

interface NoteProps extends PaneTabProps {
  vault: Vault;
  draft: NoteDraft;
  note: string;
}

function Note({ tab, chatKey, hidden, vault, draft, note }: NoteProps) {
  const { set, path } = parseLibraryArg(note)!;
  const value = useSyncExternalStore(draft.subscribe, () => draft.value);
  const saved = useSyncExternalStore(draft.subscribe, () => draft.saved);
  const version = useAppStore(() => vault.sourceVersion(set, path));
  const [history, setHistory] = useState(false);
  const [deleting, setDeleting] = useState(false);
  const editor = useRef<EditorView>(null);
  // The text that the editor showed last, which the draft needs beside the new text. A ref holds
  // it, because it must be current within an event and need not cause a render.
  const shown = useRef(value);
  useEffect(() => {
    shown.current = value;
  }, [value]);

  // Follows the file only when the change concerns this very note.
  useFilesChanged(
    (changed) => changed === note,
    () => void draft.follow(),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version rises when this window writes the file elsewhere
  useEffect(() => void draft.follow(), [draft, version]);
  // The versions of a renamed note have gone with it.
  useEffect(() => () => void (movedNote(note) || draft.keepVersion().catch(() => {})), [draft, note]);

  // A note without a heading goes by the name of its file.
  const title = headingOf(value) ?? nameOf(note);
  useEffect(() => {
    // Waits for the save, so a heading that is half typed does not rename the tab or the record at
    // each key.
    if (!saved) return;
    updatePaneTab(chatKey, tab.id, { title });
    void recordNote(vault, note, { title });
  }, [saved, title, vault, note, chatKey, tab.id]);

  // A renamed note gets a view of its own, in which whoever is typing goes on.
  useLayoutEffect(() => {
    const view = editor.current!;
    const { cursor } = draft;
    if (cursor !== undefined) {
      // The text may be shorter than when the cursor was noted: position 120 in a text of 100
      // characters becomes 100, as the editor rejects a selection beyond its end.
      view.dispatch({ selection: { anchor: Math.min(cursor, view.state.doc.length) } });
      view.focus();
    }
    // Used up here, so a later mount does not take the focus again.
    draft.cursor = undefined;
    return () => {
      // Only a draft that has moved on to another reference hands over its cursor, and only if the
      // user was in the editor. A layout effect is needed, as its cleanup runs while the old
      // editor is still in the page and can tell whether it has the focus.
      if (draft.ref !== note && view.hasFocus) draft.cursor = view.state.selection.main.head;
    };
  }, [draft, note]);

  const asked = tab.request?.nonce;
  useEffect(() => {
    const view = editor.current;
    if (!view || !isNewRequest(asked)) return;
    // A new request puts the cursor behind the text, ready for writing on; the focus follows only
    // if it may be taken.
    view.dispatch({ selection: { anchor: view.state.doc.length } });
    if (mayTakeFocus()) view.focus();
  }, [asked]);

  const type = (text: string) => {
    // Passes the text as it was before this edit along with the new one. The ref is then moved on
    // at once, since the next key can come before the effect above has run.
    draft.type(text, shown.current);
    shown.current = text;
  };
  const showHistory = async () => {
    // Keeps the present text as a version before NoteHistory mounts and reads the list, so that
    // the list can include it.
    await attempt(() => draft.keepVersion());
    setHistory(true);
  };
  // The history closes only if the attempt gives a truthy result; otherwise it stays open for
  // another try.
  const restore = async (text: string) => (await attempt(() => draft.restore(text))) && setHistory(false);
  const remove = async (confirmed: boolean) => {
    setDeleting(false);
    // Saves first, so that the file holds the last words typed when it is deleted. If saving
    // fails, deleteSource is not reached.
    if (confirmed) await attempt(() => draft.save().then(() => vault.deleteSource(set, path)));
  };
  const items = (): MenuItem[] => [
    {
      id: 'download',
      label: tx('下载 Markdown'),
      icon: <Download size={15} aria-hidden />,
      run: () => void downloadNote(note),
    },
    {
      id: 'delete',
      label: tx('删除'),
      icon: <Trash2 size={15} aria-hidden />,
      danger: true,
      run: () => setDeleting(true),
    },
  ];
  return (
    <>
      <div className="pane-toolbar" inert={history}>
        <button type="button" className="pane-button" onClick={() => attachNote(chatKey, note, title)}>
          <Paperclip size={14} aria-hidden />
          <span>{tx('附到消息')}</span>
        </button>
        <span className="pane-toolbar-text note-state">{saved ? tx('已保存') : tx('还没保存')}</span>
        <IconButton label={tx('历史版本')} onClick={() => void showHistory()}>
          <History size={15} aria-hidden />
        </IconButton>
        <MenuButton label={tx('更多')} items={items}>
          <Ellipsis size={16} aria-hidden />
        </MenuButton>
      </div>
      <div className="note-page" inert={history}>
        <NoteEditor
          className="md"
          label={tx('小笔记')}
          set={set}
          value={value}
          onChange={type}
          onBlur={() => draft.saved || void draft.save()}
          editorRef={editor}
        />
      </div>
      {history && !hidden && (
        <NoteHistory fs={vault.fs} note={note} set={set} onClose={() => setHistory(false)} onRestore={restore} />
      )}
      {deleting && (
        <ConfirmDialog
          title={tx('删除「{title}」？', { title })}
          message={tx('文件会移到书库的回收站（.trash 文件夹）。')}
          ok={tx('删除')}
          danger
          onDone={remove}
        />
      )}
    </>
  );
}

export default function NoteTab(props: PaneTabProps) {
  const vault = useAppStore((app) => app.vault);
  const note = props.tab.arg ?? '';
  const answer = useAnswer(
    parseLibraryArg(note) ? note : '',
    () => (vault ? loadDraft(vault, note) : undefined),
    vault,
  );
  // While the answer is pending, openDraft may already have a draft for this note, and the editor
  // then shows without a waiting state in between.
  const draft = answer?.value ?? (vault && openDraft(vault, note));
  if (vault && draft) return <Note {...props} vault={vault} draft={draft} note={note} />;
  // With a vault and an answer, the lack of a draft means that the note could not be read. In the
  // other cases something is still loading.
  return answer && vault ? <PaneNotice text={tx('读不出这个文件')} /> : <PaneWaiting />;
}
