/*
 * Lists the conversations kept on the phone, narrowed to one project if the user has chosen one.
 * The choice is stored as JSON in a preference and parsed again at each render, so setting it from
 * the menu is what redraws the list. A click hands the conversation's id to `pickChat`.
 */
import { tx } from '@lumivane/core/i18n';
import { preference } from '../../kit/preferences/index.ts';
import { pickChat } from './connection.ts';
import { useKeptChats } from './kept.ts';
import { parseChatFilter, relativeAge } from './records.ts';

const chatFilter = preference('computer-chat-filter', '');

/**
 * Takes the last part that is not empty, with either kind of slash: "C:\work\notes\" gives
 * "notes". A path of slashes alone is shown as it is.
 */
const nameOf = (project: string) => project.split(/[\\/]/).findLast(Boolean) ?? project;

/** The computer's conversations, as far as this phone knows them. */
export function ChatList() {
  const rows = useKeptChats((kept) => kept.rows);
  const filter = parseChatFilter(chatFilter.use());
  // Rows without a project add nothing here, and each project appears once, in the order of its
  // first row.
  const projects = [...new Set(rows.flatMap(({ project }) => project ?? []))];
  // A stored project that no row has any more counts as no filter; otherwise the list would be
  // empty with no matching option selected.
  const wanted = filter.kind === 'live' && projects.includes(filter.project ?? '') ? filter.project : undefined;
  const now = Date.now();
  if (rows.length === 0) return <p className="computer-none">{tx('连上电脑后，那里的对话会列在这里。')}</p>;
  return (
    <>
      {projects.length > 0 && (
        <select
          aria-label={tx('按项目筛选')}
          value={wanted ?? ''}
          onChange={({ currentTarget: { value: key } }) =>
            chatFilter.set(JSON.stringify(key ? { kind: 'project', key } : { kind: 'all' }))
          }
        >
          <option value="">{tx('所有对话')}</option>
          {projects.map((project) => (
            <option key={project} value={project}>
              {nameOf(project)}
            </option>
          ))}
        </select>
      )}
      <ul className="computer-chats" aria-label={tx('电脑上的对话')}>
        {rows
          .filter(({ project }) => !wanted || project === wanted)
          .map(({ id, title, updated }) => (
            <li key={id}>
              <button type="button" onClick={() => pickChat(id)}>
                <span>{title || tx('没有标题的对话')}</span>
                <small>{updated && relativeAge(updated, now)}</small>
              </button>
            </li>
          ))}
      </ul>
    </>
  );
}
