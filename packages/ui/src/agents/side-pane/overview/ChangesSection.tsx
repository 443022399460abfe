/*
 * Lists the files that a conversation changed, grouped by the repository that holds them. The
 * paths give the folders that could be repositories, the agent bridge is asked which of them are,
 * and the files are then placed under those roots. A click on a file asks the side pane for its
 * diff. While a project's roots are still unknown, nothing is drawn.
 */
import { tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { useSession } from '../../chat/index.ts';
import {
  agentBridge,
  Caret,
  DiffCounts,
  pathInProject,
  resolveInRoot,
  shortPath,
  useAnswer,
  usePanelModel,
} from '../../thread/index.ts';
import { FileIcon } from '../files/FileIcon.tsx';
import { openInSidePanel } from '../open.ts';
import { PaneRow, PaneSection } from '../rows.tsx';
import { foldersAbove, groupByRepo, isCounted, type RepoGroup, withoutFolders } from './repositories.ts';

/** Up to so many changed files show without a click. */
const FEW_FILES = 12;

/** The project counts also when its repository begins further up. */
async function repositoriesAmong([project, ...inner]: string[]): Promise<string[]> {
  const agent = agentBridge()!;
  // In a linked worktree or a submodule `.git` is a file, so there is no `.git/HEAD` in it and
  // `.git` itself is asked for.
  const isRoot = async (folder: string) =>
    (await agent.fileInfo(`${folder}/.git/HEAD`)) ?? agent.fileInfo(`${folder}/.git`);
  // The project comes first because `foldersAbove` sorts its list and the project's path is a
  // prefix of the others. `Promise.all` keeps the order, so `found[index]` belongs to
  // `inner[index]`.
  const [branches, ...found] = await Promise.all([agent.branches([project!]), ...inner.map(isRoot)]);
  return [...(branches[project!] ? [project!] : []), ...inner.filter((_, index) => found[index])];
}

function Group({ chatKey, group, startsOpen }: { chatKey: string; group: RepoGroup; startsOpen: boolean }) {
  // Undefined until the first click. Till then the group follows `startsOpen`, and folds by itself
  // once more than 12 files have changed; afterwards the user's choice holds.
  const [open = startsOpen, setOpen] = useState<boolean>();
  const { root, name, files, counted } = group;
  const total = tx('{n} 个文件', { n: files.length });
  return (
    <>
      <PaneRow
        icon={<Caret />}
        label={name}
        title={root}
        end={counted ? <DiffCounts {...group} /> : total}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      />
      {open && (
        <div className="pane-nested">
          {files.map((file) => (
            <PaneRow
              key={file.path}
              icon={<FileIcon path={file.path} />}
              label={resolveInRoot(root, file.path) ? pathInProject(root, file.path) : shortPath(file.path)}
              end={isCounted(file) && <DiffCounts added={file.added ?? 0} removed={file.removed ?? 0} />}
              onClick={() => openInSidePanel({ kind: 'file', target: file.path, view: 'diff', chatKey })}
            />
          ))}
        </div>
      )}
    </>
  );
}

export function ChangesSection({ chatKey }: { chatKey: string }) {
  const changes = withoutFolders(usePanelModel(chatKey).changes);
  const project = useSession(chatKey, (session) => session.project) ?? '';
  const folders = foldersAbove(
    project,
    changes.map(({ path }) => path),
  );
  // `folders` is a new array at each render, while the joined string stays equal as long as the
  // folders do.
  const roots = useAnswer(project, () => repositoriesAmong(folders), folders.join('\n'));
  // Without a project there is no waiting: as long as no roots are known, files are grouped by
  // their own folder.
  if (changes.length === 0 || (project && !roots)) return null;
  return (
    <PaneSection title={tx('改动')} count={changes.length}>
      {groupByRepo(changes, roots?.value ?? []).map((group) => (
        <Group key={group.root} chatKey={chatKey} group={group} startsOpen={changes.length <= FEW_FILES} />
      ))}
    </PaneSection>
  );
}
