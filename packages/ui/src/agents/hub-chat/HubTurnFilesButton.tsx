/*
 * Puts a button under the last answer of a finished turn that counts the changed files and opens a
 * dialog with their diffs. The list of files comes from the checkpoint stored on the turn's first
 * message, while the hunks come from what the tool calls in those messages reported.
 * `ChangedFiles` joins the two by path. It is given both as props, so it can show any such list,
 * not just that of a turn.
 */
import type { DiffStat } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { FileDiff } from 'lucide-react';
import { useState } from 'react';
import { Modal } from '../../kit/controls/index.ts';
import { type ChatSession, sessionOf, turnStart, useSession } from '../chat/index.ts';
import { corvash } from '../hub/index.ts';
import {
  allCalls,
  DiffCounts,
  type DiffFile,
  DiffHunks,
  diffOfCall,
  MeanwhileTag,
  type MessageSlotProps,
  pathInProject,
  turnFilesText,
  useAnswer,
} from '../thread/index.ts';

/**
 * Shared by all buttons and kept for as long as the page lives, so a turn that scrolls back into
 * view is not asked for again. Nothing removes entries.
 */
const turnFilesCache = new Map<string, DiffStat[]>();

async function filesOfTurn(sid: string, turn: string): Promise<DiffStat[] | undefined> {
  const [key, root] = [`${sid} ${turn}`, sessionOf(sid).project];
  // Only a successful answer is stored. After a failure, or without a project folder, the result
  // is undefined and the next call tries again.
  if (!turnFilesCache.has(key) && root) {
    const answer = await corvash().cpTurn({ sid, root, turn });
    if (answer.ok) turnFilesCache.set(key, answer.files);
  }
  return turnFilesCache.get(key);
}

/** The checkpoint of the finished turn that the answer at `index` ends. */
function turnEndedAt({ messages, running }: ChatSession, index: number): string | undefined {
  const next = messages[index + 1];
  // A steered user message belongs to the running turn, so the answer before it ends nothing. For
  // user, answer, steered user, answer, the first answer is not an end, and the second is one once
  // the session stops running.
  const isEnd = next ? next.transfer || (next.role === 'user' && !next.steered) : !running;
  return isEnd ? messages[turnStart(messages, index)]?.kvrCp : undefined;
}

/** Each file with its counts, and with those of `diffs` that are its own. */
export function ChangedFiles({ files, diffs }: { files: DiffStat[]; diffs: DiffFile[] }) {
  const tags = { A: tx('新建⟨文件⟩'), M: tx('修改'), D: tx('删除⟨文件⟩'), T: tx('类型变了') };
  // A file edited by several calls has several diffs here, and their hunks are shown one after
  // another in call order.
  const byPath = Map.groupBy(diffs, ({ path }) => path);
  // `from` outranks the status, so a renamed file that was also edited reads as renamed. A
  // modified text file with no added or deleted lines can differ only in its mode; a binary file
  // is exempt from that reading.
  function tagOf({ status, from, add, del, binary }: DiffStat): string {
    if (from) return tx('改名');
    return status === 'M' && !binary && add + del === 0 ? tx('权限变了') : tags[status];
  }
  return (
    <div className="turn-diff hub-changed">
      {files.map((file) => {
        const { path, from, add, del } = file;
        // Looked up by the file's new path. A file without a reported diff keeps its heading and
        // shows no hunks.
        const hunks = byPath.get(path)?.flatMap((diff) => diff.hunks) ?? [];
        return (
          <section key={path} className="diff-file">
            <div className="diff-head">
              <span className="diff-name" title={path}>
                {from ? `${from} → ${path}` : path}
              </span>
              <span className="chat-tag">{tagOf(file)}</span>
              {file.unsure && <span className="chat-tag">{tx('可能是别人改的')}</span>}
              {file.meanwhile && <MeanwhileTag />}
              {add + del > 0 && <DiffCounts added={add} removed={del} />}
            </div>
            {hunks.length > 0 && <DiffHunks hunks={hunks} />}
          </section>
        );
      })}
    </div>
  );
}

/** What the turn's calls reported of their changes. A command reports none. */
function diffsOfTurn({ messages, project }: ChatSession, index: number): DiffFile[] {
  const calls = allCalls(messages.slice(turnStart(messages, index), index + 1).flatMap(({ tools }) => tools));
  // When a call made a single diff, its own `path` is preferred; with several, each diff keeps its
  // own. The paths are then made relative to the project with forward slashes, since the lookup in
  // `ChangedFiles` needs an exact match: `src\a.ts` becomes `src/a.ts`.
  return calls.flatMap((call) =>
    diffOfCall(call).map((diff, _, all) => ({
      ...diff,
      path: pathInProject(project, (all.length === 1 && call.path) || diff.path).replaceAll('\\', '/'),
    })),
  );
}

export function HubTurnFilesButton({ sessionKey, index }: MessageSlotProps) {
  const turn = useSession(sessionKey, (session) => turnEndedAt(session, index)) ?? '';
  const files = useAnswer(turn, () => filesOfTurn(sessionKey, turn))?.value;
  const [open, setOpen] = useState(false);
  // Files that are merely `unsure` are in neither count. With one plain, one `meanwhile` and one
  // `unsure` file the button counts 1 and 1, yet the dialog lists all three; with the unsure one
  // alone there is no button.
  const own = files?.filter(({ unsure, meanwhile }) => !(unsure || meanwhile)).length ?? 0;
  const meanwhile = files?.filter((file) => file.meanwhile).length ?? 0;
  if (!files || own + meanwhile === 0) return null;
  return (
    <>
      <button
        type="button"
        className="chat-pill turn-files"
        title={tx('看这一轮改了什么')}
        onClick={() => setOpen(true)}
      >
        <FileDiff size={14} aria-hidden />
        {turnFilesText(own, meanwhile)}
      </button>
      {open && (
        <Modal title={tx('这一轮改了什么')} width={760} closeButton onClose={() => setOpen(false)}>
          <ChangedFiles files={files} diffs={diffsOfTurn(sessionOf(sessionKey), index)} />
        </Modal>
      )}
    </>
  );
}
