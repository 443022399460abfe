/*
 * Shows a pill that undoes a rewind while no turn is running. An undo held in the page's store
 * comes first; without one, the bridge is asked which files of the chat can be restored. A failed
 * undo leaves the offer standing, since a rejection skips the step that removes it.
 */
import { tx } from '@lumivane/core/i18n';
import { Undo2 } from 'lucide-react';
import { useState } from 'react';
import { noteRestoredFiles, rewindUndos, useSession, withdrawRewindUndo } from '../chat/index.ts';
import { agentBridge, useAnswer } from '../thread/index.ts';
import { draftOf, setDraftText } from './drafts.ts';
import { Pill } from './Pill.tsx';

/** For files that Revazez or Dudor has restored, when this page no longer remembers it. */
function StoredUndo({ sessionKey: key }: { sessionKey: string }) {
  const turns = useSession(key, ({ engine, messages, running }) =>
    engine === 'harness' || running ? '' : `${key} ${messages.length}`,
  );
  const files = useAnswer(turns, () => agentBridge()?.undoableFiles(key))?.value ?? [];
  // Forgotten on unmount, and the start of a turn unmounts this, so a closed offer can come back
  // afterwards.
  const [closed, setClosed] = useState(false);
  if (closed || files.length === 0) return null;
  const close = () => setClosed(true);
  async function run(): Promise<void> {
    const restored = await agentBridge()!.undoRewind(key);
    noteRestoredFiles(
      key,
      restored.map(({ path }) => path),
    );
    close();
  }
  return (
    <Pill icon={Undo2} actions={[{ label: tx('撤销'), run }]} onClose={close}>
      {tx('文件还原过。撤销会找回还原前的文件，对话不变。')}
    </Pill>
  );
}

/** Offers to take the conversation's last rewind back. */
export function RewindUndoBar({ sessionKey: key }: { sessionKey: string }) {
  const undo = rewindUndos((all) => all[key]);
  const running = useSession(key, (session) => session.running);
  const [busy, setBusy] = useState(false);
  if (running) return null;
  if (!undo) return <StoredUndo sessionKey={key} />;
  async function run(): Promise<void> {
    const { text } = undo!;
    setBusy(true);
    try {
      await undo!.run();
      // Read after the wait, so what was typed meanwhile counts. With the text 'fix it', the draft
      // 'fix it now' becomes 'now'; a draft that begins otherwise stays whole.
      const draft = draftOf(key).text;
      if (text && draft.startsWith(text)) setDraftText(key, draft.slice(text.length).trimStart());
      withdrawRewindUndo(key);
    } finally {
      setBusy(false);
    }
  }
  return (
    <Pill icon={Undo2} warns={undo.warns} actions={[{ label: tx('撤销'), disabled: busy, run }]}>
      {undo.label}
    </Pill>
  );
}
