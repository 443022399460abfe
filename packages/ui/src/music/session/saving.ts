import { tx } from '@lumivane/core/i18n';
import type { EngineClient, ProjectClient } from '@lumivane/tessik-client/client';
import { keepSaving, noteGuard, useAppStore } from '../../frame/app/index.ts';
import { currentProject, isMusicReadOnly, musicErrorText, useMusicSession } from './store.ts';

/** Says for as long as it lasts that a song can't be saved, and asks before the window closes over it. */
const keepSavingSong = (project: ProjectClient, afterwards = () => {}): Promise<void> =>
  keepSaving(`song ${project.path}`, {
    text: () => '',
    async save() {
      if (project.status !== 'closed')
        await project.save().catch((error) => {
          throw new Error(musicErrorText(error));
        });
      afterwards();
    },
  });

/** Follows what the engine says of the open song's file. */
export function followSaving(client: EngineClient): () => void {
  return client.onEvent((event) => {
    const project = currentProject();
    if (event.ev !== 'project' || event.project !== project?.handle) return;
    if (event.state === 'conflict' && event.message) useAppStore.getState().showToast(event.message);
    if (event.state === 'saveFailed' || event.state === 'saved') void keepSavingSong(project);
  });
}

/** Most edits are answered by then. */
const LATE_MS = 1000;
/** For the user to read why the window has stayed. */
const TOLD_MS = 5000;

/** While the engine leaves an edit unanswered, the window doesn't close; and it stays when nothing came of the edit. */
export function keepLateEdits(project: ProjectClient): void {
  project.onEdit((answer) => {
    const isDone = answer.then(
      () => true,
      () => false,
    );
    const late = setTimeout(() => noteGuard(answer, () => isDone), LATE_MS);
    const end = () => noteGuard(answer, null);
    void isDone.then((done) => {
      clearTimeout(late);
      if (done) end();
      else setTimeout(end, TOLD_MS);
    });
  });
}

/** Lets go of a song as soon as it is saved. Without an engine there is nothing to wait for. */
export function letGoOfSong(project: ProjectClient): void {
  if (isMusicReadOnly() || project.status !== 'ready') project.close();
  else void keepSavingSong(project, () => project.close());
}

/** A song that a sync or another window takes away must not stay on the screen, where nothing in it would work. */
export function leaveWhenTaken(project: ProjectClient): void {
  let isWhole = project.status !== 'resyncing';
  project.onStatus((status) => {
    isWhole ||= status === 'ready';
    const { entry } = useMusicSession.getState();
    if (status !== 'closed' || currentProject() !== project) return;
    useMusicSession.setState({ project: null, entry: null, playPending: 0 });
    // Who opens a song hears why its notes can't be read.
    if (!isWhole) return;
    const title = entry?.title ?? '';
    useAppStore.getState().showToast(tx('「{title}」关上了：它在别处改了名、搬走了或者删掉了', { title }));
  });
}
