import type { MusicOpen, MusicProjectEntry } from '@lumivane/core/channels';
import { getLang, tx } from '@lumivane/core/i18n';
import { PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useAppStore, useLibraryFolder } from '../../frame/app/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import {
  forgetSamples,
  forgetVocalEditor,
  loadArrangeView,
  loadAutomationLanes,
  loadRollView,
} from '../state/index.ts';
import { startMusicAudio } from './audio.ts';
import { finishProject, musicClient } from './client.ts';
import { tellLostSounds } from './lost-sounds.ts';
import { keepLateEdits, leaveWhenTaken, letGoOfSong } from './saving.ts';
import { currentProject, isMusicReadOnly, reportMusicError, useMusicSession } from './store.ts';

export interface NewProject {
  title: string;
  bpm: number;
  timeSignature: [number, number];
  bars: number;
  /** In which its words are read. */
  primaryLanguage?: string;
}

const bridge = () => useAppStore.getState().platform?.music;

const openingOf = ({ path, cacheDir, assetRoots }: MusicOpen) => ({
  path,
  ...(cacheDir && { cacheDir }),
  assetRoots,
});

/** The path of the song that was open last; empty after it was closed. */
const lastProject = preference<string>('music-project', '', (stored) =>
  typeof stored === 'string' ? stored : undefined,
);

const titleOf = (project: ProjectClient, fallback: string): string =>
  project.mirror.getRow('project', PROJECT_ROW)?.metadata.title || fallback;

// A song that took the engine along would do so again at the next start.
useMusicSession.subscribe(({ conn }, before) => {
  if (conn === 'failed' && before.conn !== 'failed') lastProject.set('');
});

/** Resolves once the window has shown what was just drawn; a window that shows nothing is not waited for. */
const shown = () =>
  new Promise<void>((done) => {
    requestAnimationFrame(() => setTimeout(done));
    setTimeout(done, 300);
  });

/** Resolves once the notes have followed the lanes. */
const loaded = (project: ProjectClient) =>
  new Promise<void>((done) => {
    if (project.status !== 'resyncing') return done();
    const end = project.onStatus(() => {
      end();
      done();
    });
  });

/**
 * Gets the song's sound ready, which takes the engine a while: the lanes come first. The next start goes on with a song only
 * if the engine has outlived that.
 */
async function prepareSound(project: ProjectClient, path: string): Promise<void> {
  await shown();
  await loaded(project);
  if (currentProject() !== project) return;
  tellLostSounds(project).catch(console.warn);
  const { status } = useMusicSession.getState();
  if (status && project.hasFeature('audio.startAsync')) await startMusicAudio({ auto: true }).catch(() => {});
  await musicClient().call('host.ping', {});
  if (currentProject() === project) lastProject.set(path);
}

/** Makes an opened project the window's one. The former is closed, after whatever it still records is saved. */
export async function adoptOpenedProject(project: ProjectClient, entry: MusicProjectEntry): Promise<void> {
  const former = currentProject();
  const title = titleOf(project, entry.title);
  if (former && former !== project) await finishProject();
  if (project.status === 'closed') return useMusicSession.setState({ opening: false });
  forgetSamples();
  forgetVocalEditor();
  loadArrangeView(entry.path);
  loadRollView(entry.path);
  loadAutomationLanes(entry.path);
  useMusicSession.setState({
    project,
    entry: { ...entry, title, missing: false },
    opening: false,
    error: null,
    silent: null,
  });
  leaveWhenTaken(project);
  keepLateEdits(project);
  prepareSound(project, entry.path).catch(() => {});
  if (former && former !== project) letGoOfSong(former);
  await bridge()
    ?.projects.touch(entry.path, title)
    .catch(() => {});
}

async function opening(open: () => Promise<void>): Promise<void> {
  // The engine is asked before the page draws that it waits.
  const opened = open();
  useMusicSession.setState({ opening: true, error: null });
  try {
    await opened;
  } catch (error) {
    useMusicSession.setState({ opening: false, error });
    reportMusicError(error);
  }
}

/** `known` is where it lies, from a dialog that has just told. */
export async function openMusicProject(entry: MusicProjectEntry, known?: MusicOpen): Promise<void> {
  const music = bridge();
  const { opening: busy, entry: shown, project } = useMusicSession.getState();
  if (!music || busy || (project && shown?.path === entry.path)) return;
  await opening(async () => {
    const client = musicClient();
    const place = known ?? (await music.projects.resolve(entry.path));
    await client.whenReady();
    let adopted: Promise<void> | undefined;
    try {
      const project = await client.openProject(openingOf(place), (outline) => {
        adopted = adoptOpenedProject(outline, entry);
      });
      await (adopted ?? adoptOpenedProject(project, entry));
    } catch (error) {
      await adopted;
      if (lastProject.get() === entry.path) lastProject.set('');
      throw error;
    }
  });
}

// What is changed in it from now on would be saved in the library that was left.
useLibraryFolder.subscribe(({ path }, before) => {
  const { entry } = useMusicSession.getState();
  if (before.path && path !== before.path && entry && !entry.external) closeMusicProject().catch(reportMusicError);
});

/** Goes on with the song of the last visit. */
export async function resumeMusicProject(): Promise<void> {
  const path = lastProject.get();
  if (!path || currentProject()) return;
  // One that can't be opened must not keep the user from the others.
  lastProject.set('');
  const entries = await bridge()
    ?.projects.list()
    .catch(() => []);
  const entry = entries?.find((listed) => listed.path === path && !listed.missing);
  if (entry && !currentProject()) await openMusicProject(entry);
}

export async function createMusicProject(asked: string, overrides: Partial<NewProject> = {}): Promise<void> {
  const music = bridge();
  if (!music || useMusicSession.getState().opening || isMusicReadOnly()) return;
  await opening(async () => {
    const client = musicClient();
    const place = await music.projects.reserve(asked);
    const title = place.title ?? asked;
    const language = getLang();
    const settings: NewProject = {
      title,
      bpm: 120,
      timeSignature: [4, 4],
      bars: 8,
      ...(language !== 'zh' && { primaryLanguage: language }),
      ...overrides,
    };
    const make = async () => {
      await client.whenReady();
      return client.createProject({ ...openingOf(place), new: settings });
    };
    const project = await make().catch(async (error) => {
      await music.projects.forget(place.path).catch(() => {});
      throw error;
    });
    await adoptOpenedProject(project, { path: place.path, title, opened: Date.now(), external: false, missing: false });
  });
}

/** Lets the user choose a song's file. */
export async function pickMusicProject(): Promise<void> {
  const picked = await bridge()?.projects.pick().catch(reportMusicError);
  if (!picked) return;
  const { path } = picked;
  const title = picked.title ?? path.replace(/^.*[/\\]/, '').replace(/\.tessik\.json$/i, '');
  await openMusicProject({ path, title, opened: Date.now(), external: true, missing: false }, picked);
}

/** Closes the open project and shows the start of music mode. */
export async function closeMusicProject(): Promise<void> {
  const project = currentProject();
  if (!project) return;
  await finishProject();
  lastProject.set('');
  useMusicSession.setState({ project: null, entry: null, playPending: 0 });
  letGoOfSong(project);
}

/** Whether the song has the title now. */
export async function renameProject(given: string): Promise<boolean> {
  const title = given.trim();
  const project = currentProject();
  if (!project || !title || isMusicReadOnly()) return false;
  try {
    await project.transact([{ cmd: 'setMetadata', title }], { actor: 'human', label: tx('改标题') });
    const { entry } = useMusicSession.getState();
    if (!entry || currentProject() !== project) return true;
    useMusicSession.setState({ entry: { ...entry, title } });
    await bridge()
      ?.projects.touch(entry.path, title)
      .catch(() => {});
    return true;
  } catch (error) {
    reportMusicError(error);
    return false;
  }
}
