/*
 * Lists the notes in the library's set for chat notes, the closest to this conversation first. The
 * references come from the vault on each render, while their origin, project and date come from
 * the note records, which are loaded separately. Sorting waits for nothing, but the section stays
 * hidden until the records have been answered for, so the rows do not jump about.
 */
import { tx } from '@lumivane/core/i18n';
import type { Vault } from '@lumivane/core/library';
import { NotebookPen } from 'lucide-react';
import { useAppStore } from '../../../frame/app/index.ts';
import { useSession } from '../../chat/index.ts';
import { timeAgo } from '../../composer/index.ts';
import { existingChatNotesSet, libraryArg, openPaneTab } from '../../pane-tabs/index.ts';
import { useAnswer } from '../../thread/index.ts';
import { PaneRow, PaneSection, useFirstItems } from '../rows.tsx';
import { loadNoteRecords, nameOf, noteTitle, useNoteRecords } from './notes.ts';

const AT_FIRST = 6;

function allNotes(vault: Vault | null): string[] {
  // Without a vault or such a set there are no sources, and the list is simply empty.
  const sources = vault?.sets.get(existingChatNotesSet(vault) ?? '')?.sources ?? [];
  // The empty array drops a source that is not Markdown, so filtering and mapping take one pass.
  return sources.flatMap(({ kind, set, path }) => (kind === 'md' ? libraryArg(set, path) : []));
}

/** This conversation's notes first, then its project's, then all others; the newest first. */
export function RecentNotes({ chatKey }: { chatKey: string }) {
  const vault = useAppStore((app) => app.vault);
  useAppStore((app) => app.rev);
  const project = useSession(chatKey, (session) => session.project);
  const records = useNoteRecords();
  const refs = allNotes(vault);
  // The joined references make the records load again when a note is added or removed. They are
  // joined before the sort below, so a new order alone does not count as a change.
  const loaded = useAnswer('records', () => vault && loadNoteRecords(vault, refs), refs.join('\n'));
  // Gives 0 for a note from this conversation, 1 for one from its project and 2 for the rest. The
  // project is tested first, or a conversation without one would match every note that has none
  // either.
  const distance = (ref: string) =>
    records[ref]?.from === chatKey ? 0 : project && records[ref]?.project === project ? 1 : 2;
  // ISO or not, a missing date becomes an empty string, which puts the note behind the dated ones
  // at the same distance.
  const created = (ref: string) => records[ref]?.created ?? '';
  // Sorts in place, which is fine as allNotes builds a new array for each render. The cut to the
  // first six has to come after it.
  refs.sort((a, b) => distance(a) - distance(b) || created(b).localeCompare(created(a)));
  const { shown, more } = useFirstItems(refs, AT_FIRST);
  if (!loaded || refs.length === 0) return null;
  return (
    <PaneSection title={tx('最近的小笔记')} more={more}>
      {shown.map((ref) => (
        <PaneRow
          key={ref}
          icon={<NotebookPen size={15} aria-hidden />}
          label={noteTitle(ref) || nameOf(ref)}
          note={distance(ref) === 0 ? tx('这段对话') : undefined}
          end={timeAgo(created(ref), Date.now())}
          onClick={() => openPaneTab({ kind: 'note', arg: ref, title: noteTitle(ref), chatKey })}
        />
      ))}
    </PaneSection>
  );
}
