/*
 * Draws the sidebar of chats: groups of rows with a search field, a filter by project and buttons
 * for new chats and projects. The query, the search finds and the scope go into groupChats, and
 * Group draws each group it returns and decides which rows show. Folded groups and the chosen
 * scope are kept as preferences, while the query and the row counts are component state and end
 * with it. A key pressed in the field reaches onSearchKey first and then bubbles to moveFocus on
 * the surrounding nav.
 */
import { tx } from '@lumivane/core/i18n';
import {
  Archive,
  Ellipsis,
  Folder,
  FolderMinus,
  FolderOpen,
  FolderPlus,
  ListFilter,
  MessageCircle,
  MessagesSquare,
  Pin,
  Plus,
  Search,
  SquarePen,
  X,
} from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { isSendKey, useMayDo } from '../../../frame/app/index.ts';
import { IconButton, isComposing, MenuButton, type MenuItem } from '../../../kit/controls/index.ts';
import { preference } from '../../../kit/preferences/index.ts';
import { useChatStore, VIBE } from '../../chat/index.ts';
import { ChatViews, useMinute } from '../../composer/index.ts';
import { enterChat, forgetProject, showChat, startChat } from '../actions.ts';
import { menuAction, openFolderItems } from '../chat-menu.tsx';
import { ChatRow } from './ChatRow.tsx';
import { keyOf, useVibeStore } from './chat-list.ts';
import { useBranches, useMissingFolders } from './folder-facts.ts';
import { type ChatGroup, chatScopes, EVERYDAY, groupChats } from './groups.ts';
import { askForNewChat, openProjectPalette } from './new-chat.ts';
import { useChatSearch, useSaid } from './search.ts';
import { type RowState, useChatRowStatuses } from './statuses.ts';

/**
 * A group starts with 10 rows, and each press of its last button adds 40: 10, 50, 90.
 */
const FIRST_ROWS = 10;
const MORE_ROWS = 40;

/**
 * The archived group starts out folded. A stored value that isn't an array is answered with
 * undefined instead of being passed on.
 */
const foldedGroups = preference<string[]>('zarize-folded', ['archived'], (stored) =>
  Array.isArray(stored) ? stored : undefined,
);

const chosenScope = preference('zarize-scope', '');

interface GroupProps {
  group: ChatGroup;
  searching: boolean;
  active: string | undefined;
  states: Map<string, RowState>;
  said: ReadonlyMap<string, string>;
  now: number;
  branch: string | null | undefined;
}

function Group({ group: { id, kind, name, chats }, searching, active, states, said, now, branch }: GroupProps) {
  const allFolded = foldedGroups.use();
  const mayWrite = useMayDo('operate');
  // Limits positions in the group, not the rows drawn. Of 30 chats without a state, 0 to 9 show;
  // if the active one is at 25 it joins them, and the button reports 30 - 11 = 19 more.
  const [rows, setRows] = useState(FIRST_ROWS);
  // A search treats groups as unfolded without touching the stored list, so they fold again once
  // the query is cleared.
  const folded = !searching && allFolded.includes(id);
  // A chat that needs attention shows also in a folded or shortened group.
  const shown = chats.filter(
    (chat, at) => states.has(keyOf(chat)) || (!folded && (at < rows || keyOf(chat) === active)),
  );
  // The table is looked up by kind, so a new kind of group needs an entry here. Only a project's
  // icon follows the folding.
  const [label, GroupIcon] = (
    {
      pinned: [tx('已置顶'), Pin],
      project: [name ?? '', folded ? Folder : FolderOpen],
      everyday: [tx('日常聊天'), MessageCircle],
      archived: [tx('已归档'), Archive],
    } as const
  )[kind];
  // Used for project groups, whose id is the folder's path. Removing the project is disabled while
  // the group lists chats.
  const projectItems = () => [
    ...openFolderItems(id),
    { ...menuAction(tx('从列表移除'), FolderMinus, () => forgetProject(id)), disabled: chats.length > 0 },
  ];
  return (
    <section className="chat-group" aria-label={label}>
      <div className="vibe-row chat-group-head">
        <button
          type="button"
          className="vibe-row-open"
          title={kind === 'project' ? id : undefined}
          aria-expanded={!folded}
          onClick={() =>
            foldedGroups.set(allFolded.includes(id) ? allFolded.filter((each) => each !== id) : [...allFolded, id])
          }
        >
          <GroupIcon size={14} aria-hidden />
          <span className="vibe-row-title">{label}</span>
          {folded && chats.length > 0 && <span className="chat-status">{chats.length}</span>}
        </button>
        {branch && (
          <small className="chat-branch" title={tx('Git 分支：{branch}', { branch })}>
            {branch}
          </small>
        )}
        {kind === 'project' && (
          <MenuButton label={tx('更多')} className="vibe-row-more" items={projectItems}>
            <Ellipsis size={15} aria-hidden />
          </MenuButton>
        )}
        {mayWrite && (kind === 'project' || kind === 'everyday') && (
          <IconButton
            label={tx('在「{name}」里开新聊天', { name: label })}
            className="vibe-row-more"
            onClick={() => startChat(kind === 'project' ? id : null)}
          >
            <Plus size={15} aria-hidden />
          </IconButton>
        )}
      </div>
      <ul>
        {shown.map((chat) => (
          <ChatRow
            key={chat.id}
            chat={chat}
            open={keyOf(chat) === active}
            state={states.get(keyOf(chat))}
            said={said.get(chat.id)}
            now={now}
          />
        ))}
        {!folded && shown.length < chats.length && (
          <li className="vibe-row quiet">
            <button type="button" className="vibe-row-open" onClick={() => setRows(rows + MORE_ROWS)}>
              {tx('还有 {n} 段', { n: chats.length - shown.length })}
            </button>
          </li>
        )}
      </ul>
    </section>
  );
}

/** The arrow keys lead from the search field through the rows. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  // Keys other than the two arrows give undefined and are left alone, as are arrows pressed while
  // an input method is composing a word.
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step || isComposing(event)) return;
  // Collected at each press, in document order: the search field, then group heads, chats and the
  // buttons for more rows, as far as they are drawn just then.
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, .vibe-row-open')];
  const at = stops.indexOf(event.target as HTMLElement);
  // The key came from something that isn't a stop, such as a row's menu button, and keeps its
  // usual effect.
  if (at < 0) return;
  event.preventDefault();
  // Past either end there is no element and the focus stays: going up from the field asks for
  // index -1, which is undefined.
  stops[at + step]?.focus();
}

export function ChatSidebar() {
  const { chats, projects, chatsLoaded } = useVibeStore();
  const active = useChatStore((state) => state.active[VIBE]);
  const states = useChatRowStatuses();
  const now = useMinute();
  const mayWrite = useMayDo('operate');
  const scopes = useMemo(() => chatScopes(chats, projects), [chats, projects]);
  // The everyday scope is left out, because the two lookups below ask about folders.
  const folders = [...scopes.keys()].filter((id) => id !== EVERYDAY);
  const missing = useMissingFolders(folders);
  const branches = useBranches(folders);
  const chosen = chosenScope.use();
  // The saved scope may name a project that is no longer among the scopes. It then counts as no
  // filter, but the preference isn't rewritten, so the filter returns together with the project.
  const scope = scopes.has(chosen) ? chosen : undefined;
  const [query, setQuery] = useState('');
  const said = useSaid(query);
  // Grouping runs again only when one of these inputs changes, not when useMinute merely brings a
  // new time.
  const groups = useMemo(
    () => groupChats(chats, projects, { query, said, scope }),
    [chats, projects, query, said, scope],
  );
  const searching = query.trim() !== '';

  // `checked` compares with the scope in effect, not with the saved one, so a saved scope that no
  // longer exists marks the entry for all chats.
  const scopeItem = (id: string, label: string, icon: ReactNode): MenuItem => ({
    ...{ id, label, icon, radio: true, checked: id === (scope ?? '') },
    run: () => chosenScope.set(id),
  });
  // The scope in effect stays listed even when its folder is missing, so the menu still has a
  // checked entry.
  const scopeItems = () => [
    scopeItem('', tx('所有对话'), <MessagesSquare size={15} aria-hidden />),
    // The folders of old conversations may be long gone.
    ...[...scopes]
      .filter(([id]) => id === scope || !missing.includes(id))
      .map(([id, name]) => {
        const ScopeIcon = id === EVERYDAY ? MessageCircle : Folder;
        return scopeItem(id, name, <ScopeIcon size={15} aria-hidden />);
      }),
  ];

  const field = useRef<HTMLInputElement>(null);
  const searchWanted = useChatSearch((search) => search.wanted);
  useEffect(() => {
    if (!searchWanted) return;
    // The request is taken back at once. Otherwise the next one would leave `wanted` at true, and
    // this effect would not run again.
    useChatSearch.setState({ wanted: false });
    field.current?.focus();
    field.current?.select();
  }, [searchWanted]);
  const onSearchKey = (event: KeyboardEvent) => {
    // The first chat of the first group, and only during a search; with a blank query this is
    // false and the send key has nothing to open.
    const first = searching && groups[0]?.chats[0];
    // The send key opens that chat and Escape goes back to the active one. Both then clear the
    // query, while other keys return before preventDefault and so still reach the field.
    if (isSendKey(event) && first) void showChat(first.id);
    else if (event.key === 'Escape' && !isComposing(event)) enterChat(active);
    else return;
    event.preventDefault();
    setQuery('');
  };

  return (
    <nav className="chat-sidebar" onKeyDown={moveFocus}>
      <header>
        {mayWrite && (
          <button type="button" className="btn s" onClick={({ shiftKey }) => askForNewChat(shiftKey, missing, scope)}>
            <SquarePen size={15} aria-hidden />
            {tx('新聊天')}
          </button>
        )}
        {(scopes.size > 1 || scope) && (
          <MenuButton label={tx('按项目筛选')} marked={scope !== undefined} items={scopeItems}>
            <ListFilter size={16} aria-hidden />
          </MenuButton>
        )}
        {mayWrite && (
          <IconButton label={tx('添加项目')} onClick={() => openProjectPalette('add-project')}>
            <FolderPlus size={16} aria-hidden />
          </IconButton>
        )}
      </header>
      <label className="chat-search">
        <Search size={14} aria-hidden />
        <input
          ref={field}
          type="search"
          placeholder={tx('搜索对话')}
          aria-label={tx('搜索对话')}
          value={query}
          onChange={(event) => setQuery(event.currentTarget.value)}
          onKeyDown={onSearchKey}
        />
      </label>
      {scope && (
        <button type="button" className="chat-scope" title={tx('所有对话')} onClick={() => chosenScope.set('')}>
          <span>{tx('只看「{name}」', { name: scopes.get(scope)! })}</span>
          <X size={13} aria-hidden />
        </button>
      )}
      <div className="chat-groups">
        {groups.map((group) => (
          <Group key={group.id} {...{ group, searching, active, states, said, now }} branch={branches[group.id]} />
        ))}
        {chatsLoaded && groups.length === 0 && (
          <p className="chat-none">{searching ? tx('没有找到这样的对话') : tx('对话会按项目列在这里')}</p>
        )}
      </div>
      <footer>{active && <ChatViews place="sidebar" sessionKey={active} />}</footer>
    </nav>
  );
}
