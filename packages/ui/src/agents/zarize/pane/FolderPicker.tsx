/*
 * Lets the user choose the folder a chat works in, and turns into a button that opens that folder
 * once the choice is fixed. Two views of the session's project are in use: the raw path, which is
 * opened and shown as detail, and the result of `chosenProject`, which names the project and marks
 * the current row. Picks go through `setChatOptions` or the folder dialog, and the dial follows
 * the session.
 */
import { tx } from '@lumivane/core/i18n';
import { folderName } from '@lumivane/core/projects';
import { Folder, FolderOpen, FolderPlus, MessageCircle } from 'lucide-react';
import { setChatOptions, useSession } from '../../chat/index.ts';
import { attempt, Dial, DialItem } from '../../composer/index.ts';
import { chooseFolderFor, openFolder } from '../actions.ts';
import { useVibeStore } from '../list/chat-list.ts';
import { useMissingFolders } from '../list/folder-facts.ts';
import { groupChats } from '../list/groups.ts';
import { chosenProject } from '../list/projects.ts';

/**
 * `chosenProject` maps a working copy back to its origin, so `/p/.lumivane/worktrees/kvr-1` is
 * looked up as `/p`. A project that is not in the list is named after its folder; an everyday chat
 * gives `undefined`, and callers supply their own words.
 */
export function useProjectName(key: string): string | undefined {
  const project = useSession(key, chosenProject);
  const listed = useVibeStore(({ projects }) => projects.find(({ path }) => path === project)?.name);
  return project && (listed ?? folderName(project));
}

function ProjectChoices({ sessionKey, close }: { sessionKey: string; close: () => void }) {
  const current = useSession(sessionKey, chosenProject);
  const { chats, projects } = useVibeStore();
  // The list also holds groups of other kinds, whose ids must not be offered or checked as
  // folders.
  const groups = groupChats(chats, projects).filter(({ kind }) => kind === 'project');
  const missing = useMissingFolders(groups.map(({ id }) => id));
  // Closes the dial first and then runs the action, so a slow folder dialog does not leave the
  // dial open behind it.
  const pick = (action: () => unknown) => () => {
    close();
    void attempt(action);
  };
  // Called without a path it sets `project` to `undefined`, which is how the row for no project
  // clears an earlier choice.
  const choose = (project?: string) => pick(() => setChatOptions(sessionKey, { project }));
  return (
    <>
      <div className="dial-list">
        {groups.map(({ id, name = '' }) => (
          <DialItem
            key={id}
            icon={Folder}
            label={name}
            note={missing.includes(id) ? tx('文件夹不在了') : id}
            checked={id === current}
            onPick={choose(id)}
          />
        ))}
        <DialItem
          icon={MessageCircle}
          label={tx('不选项目')}
          note={tx('生成的文件放在这段对话自己的文件夹里')}
          checked={!current}
          onPick={choose()}
        />
      </div>
      <hr className="menu-sep" />
      <DialItem icon={FolderPlus} label={tx('选择文件夹…')} onPick={pick(() => chooseFolderFor(sessionKey))} />
    </>
  );
}

/** Where the chat works. Once it has begun, it stays there. */
export function FolderPicker({ sessionKey }: { sessionKey: string }) {
  const folder = useSession(sessionKey, (session) => session.project);
  // A side chat is fixed from the start, any other by its first user message that is not marked
  // `unsent`. A message still waiting to go out leaves the choice open.
  const fixed = useSession(
    sessionKey,
    ({ messages, side }) => side || messages.some(({ unsent, role }) => role === 'user' && !unsent),
  );
  const name = useProjectName(sessionKey);
  // Both are needed, as without a folder there would be nothing to open. The button opens the raw
  // path, so for a chat in a working copy it shows that copy and not the origin, though the label
  // names the project.
  if (fixed && folder) {
    return (
      <button
        type="button"
        className="dial"
        title={`${tx('打开文件夹')}\n${folder}`}
        onClick={() => void attempt(() => openFolder(folder))}
      >
        <FolderOpen size={14} aria-hidden />
        <span>{name ?? tx('对话的文件夹')}</span>
      </button>
    );
  }
  return (
    <Dial name={tx('项目文件夹')} value={name ?? tx('不选项目')} detail={folder} icon={Folder}>
      {(close) => <ProjectChoices sessionKey={sessionKey} close={close} />}
    </Dial>
  );
}
