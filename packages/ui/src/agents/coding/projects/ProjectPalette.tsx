/*
 * Runs the palette dialog: a stack of pages, one input and a list worked by keyboard or mouse.
 * What a page shows and does comes from `viewOf`, which is asked anew on each render with the
 * current query, projects and folder completions. Its items call back into `go`, `setQuery` or
 * `newChat`, and the first two pass through `show`. This component keeps the stack, the selection
 * and the busy flag.
 */
import '../coding.css';
import { glyphShortcuts, tx } from '@lumivane/core/i18n';
import { ArrowLeft, LoaderCircle } from 'lucide-react';
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import { IconButton, isComposing, Modal } from '../../../kit/controls/index.ts';
import { comboOf } from '../../../kit/shortcuts/index.ts';
import { sessionOf } from '../../chat/index.ts';
import { attempt } from '../../composer/index.ts';
import {
  activeChat,
  chosenProject,
  groupChats,
  type PaletteIntent,
  startChat,
  useAnswer,
  useMissingFolders,
  useVibeStore,
} from '../../zarize/index.ts';
import { useGitInfo } from './git-status.ts';
import { type Page, viewOf } from './pages.ts';
import { highlightTerms, paletteProjectRows } from './rows.ts';
import { useTypedFolder } from './use-typed-folder.ts';

/**
 * Runs are keyed by their position, since the same text can occur twice in one title.
 */
const Marked = ({ text, terms = [] }: { text: string; terms?: string[] }) =>
  highlightTerms(text, terms).map((run) => (run.bold ? <b key={run.at}>{run.text}</b> : run.text));

/** Where there is only a choice to make, Enter takes the first item. */
const firstOf = ({ name }: Page) => (name === 'projects' || name === 'root' ? 0 : -1);

/** Starts a chat in a project, and adds projects: new ones, folders and clones. */
export default function ProjectPalette({ intent, onClose }: { intent: PaletteIntent; onClose: () => void }) {
  // The last page is the visible one, and the ones below it keep their queries for the way back.
  const [pages, setPages] = useState<Page[]>([{ name: intent === 'add-project' ? 'root' : 'projects', query: '' }]);
  const [selected, setSelected] = useState(firstOf(pages[0]!));
  const [busy, setBusy] = useState(false);
  const input = useRef<HTMLInputElement>(null);
  const listId = useId();
  const page = pages.at(-1)!;
  // Changes of page and of query both come through here, because either gives a new list in which
  // the old selection would point at some other item.
  const show = (shown: Page[]) => {
    setPages(shown);
    setSelected(firstOf(shown.at(-1)!));
    input.current?.focus();
  };
  const back = () => show(pages.slice(0, -1));
  // Replaces the top page instead of adding one, so typing doesn't lengthen the way back.
  const setQuery = (query: string) => show(pages.with(-1, { ...page, query }));
  const newChat = (project: string | null) => {
    onClose();
    // A closing dialog hands the focus back to where it was.
    setTimeout(startChat, 0, project);
  };

  const { chats, projects } = useVibeStore();
  const listed = groupChats(chats, projects).flatMap(({ kind, id, name = '' }) =>
    kind === 'project' ? { path: id, name } : [],
  );
  const current = chosenProject(sessionOf(activeChat() ?? ''));
  const [root] = useAnswer(({ projectsRoot }) => projectsRoot());
  // On the other pages the query is a name, a search or an address, so no folder is looked up for
  // it.
  const typesPath = page.name === 'browse' || page.name === 'clone-dest';
  // Git counts as missing only when the answer says so; while the answer is pending, the clone
  // actions stay usable.
  const { title, placeholder, items, terms, note, main } = viewOf({
    ...{ page, root, setQuery, newChat },
    rows: paletteProjectRows(listed, current),
    missing: useMissingFolders(listed.map(({ path }) => path)),
    gitMissing: useGitInfo()?.installed === false,
    typed: useTypedFolder(typesPath ? page.query : '', page.name === 'browse' ? undefined : root),
    go: (next) => show([...pages, next]),
  });

  async function step(action: { run(): unknown; disabled?: boolean } | undefined): Promise<void> {
    // Drops a second Enter or click while the first action still runs, which might otherwise
    // create or clone twice.
    if (busy || !action || action.disabled) return;
    setBusy(true);
    await attempt(action.run);
    setBusy(false);
  }

  function commandOf(combo: string): (() => unknown) | undefined {
    // Undefined when the selection is -1, which means that no item is chosen.
    const item = items[selected];
    // With three items 2 goes on to 0, and -1 goes to 0 as well. An empty list has to keep -1, as
    // a remainder by zero is no number.
    if (combo === 'ArrowDown') return () => setSelected(items.length > 0 ? (selected + 1) % items.length : -1);
    // From 0 or -1 it wraps to the last item: with three items, 3 - 1 = 2. An empty list gives -1.
    if (combo === 'ArrowUp') return () => setSelected((selected > 0 ? selected : items.length) - 1);
    // With text in the field, or on the first page, the key keeps its usual meaning.
    if (combo === 'Backspace' && !page.query && pages.length > 1) return back;
    // A selected item comes first, then the page's button. The first item is the last resort, and
    // only after something was typed.
    if (combo === 'Enter') return () => step(item ?? main ?? (page.query ? items[0] : undefined));
    // The button comes first here, so a page can be confirmed even while a folder in its list is
    // selected.
    if (combo === 'Mod+Enter') return () => step(main ?? item);
    // Without a completing item selected, Tab takes the first completion in the list. If there is
    // none, it moves the focus as usual.
    const completion = item?.completion ?? items.find((each) => each.completion)?.completion;
    if (combo === 'Tab' && completion) return () => setQuery(completion);
    if (combo === 'Alt+Mod+N' && (page.name === 'root' || page.name === 'projects')) return () => newChat(null);
    if (combo === 'Shift+Mod+N' && page.name === 'root' && current) return () => newChat(current);
    return items.find(({ digit }) => digit && combo === `Mod+${digit}`)?.run;
  }

  function onKeyDown(event: KeyboardEvent): void {
    // While an input method composes text, Enter and the arrows belong to it and must not run
    // anything here.
    const command = isComposing(event) ? undefined : commandOf(comboOf(event));
    // Keys without a command go on to the input, so typing and moving the caret still work.
    if (!command) return;
    event.preventDefault();
    event.stopPropagation();
    command();
  }

  useEffect(() => input.current?.focus(), []);
  useEffect(() => {
    // With -1 no element has the id, and nothing scrolls.
    document.getElementById(`${listId}${selected}`)?.scrollIntoView({ block: 'nearest' });
  }, [listId, selected]);

  // The focus stays in the input. The options can't be reached by Tab, and the active one is
  // announced through its id, so the ids here and in the scrolling effect must match.
  return (
    <Modal title={title} onClose={onClose} width={560}>
      <div className="palette-field">
        {pages.length > 1 && (
          <IconButton label={tx('返回')} onClick={back}>
            <ArrowLeft size={16} aria-hidden />
          </IconButton>
        )}
        <input
          ref={input}
          className="text-input"
          role="combobox"
          aria-label={title}
          aria-expanded={items.length > 0}
          aria-controls={listId}
          aria-activedescendant={items[selected] && `${listId}${selected}`}
          spellCheck={false}
          placeholder={placeholder}
          value={page.query}
          onChange={(event) => setQuery(event.currentTarget.value)}
          onKeyDown={onKeyDown}
        />
        {main && (
          <button type="button" className="btn p" disabled={busy || main.disabled} onClick={() => void step(main)}>
            {busy && <LoaderCircle size={14} className="spin" aria-hidden />}
            {main.label}
          </button>
        )}
      </div>
      {note && <p className="palette-note">{note}</p>}
      <div className={items.length > 0 ? 'palette-list' : undefined} id={listId} role="listbox" aria-label={title}>
        {items.map((item, at) => (
          <button
            key={item.key}
            id={`${listId}${at}`}
            type="button"
            role="option"
            tabIndex={-1}
            className={item.dim ? 'dim' : undefined}
            aria-selected={at === selected}
            onClick={() => void step(item)}
          >
            <item.icon size={16} aria-hidden />
            <span>
              <Marked text={item.title} terms={terms} />
              {item.sub && (
                <small>
                  <Marked text={item.sub} terms={terms} />
                </small>
              )}
            </span>
            {item.tag && <em>{item.tag}</em>}
            {item.digit && <kbd>{glyphShortcuts(`⌘${item.digit}`)}</kbd>}
          </button>
        ))}
      </div>
    </Modal>
  );
}
