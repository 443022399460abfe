/*
 * Registers the channel handlers for creating, looking up and cloning projects. Light folder work
 * is imported directly, while git detection, the cloner and project creation load on first use
 * through dynamic imports. Folders to be made, listed or set as the root go through checkPath,
 * which is told whether the sender is a phone. One cloner serves the whole registration, so the
 * clone handlers share its jobs and its limit.
 */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { getFolder, onApp, openOutside, type Sender } from '@lumivane/runtime';
import { broadcast, handle } from '../channels/index.ts';
import { allowProjectRoot } from '../project-files/index.ts';
import { checkPath, ensureDir, projectsRoot, setProjectsRoot, subfolders } from './folders.ts';

const fromPhone = ({ window }: Sender) => window?.role === 'phone';
/** Only an isolated instance may clone from this computer's own disk. */
const allowFile = () => !!process.env.KQ_USER_DATA && process.env.KQ_GIT_ALLOW_FILE === '1';
const rememberFolder = async (path: string) => (await import('../guard/index.ts')).rememberFolder(path);
const detectGit = async (fresh = false) => (await import('./git.ts')).detectGit(fresh);

async function loadCloner() {
  const { Cloner } = await import('./cloner.ts');
  const cloner = new Cloner({
    git: detectGit,
    emit: (job) => broadcast('agent:clone', job),
    allowFile: allowFile(),
    remainsFile: join(getFolder('userData'), 'unfinished-clones.json'),
  });
  // Registered together with the cloner, so quitting has nothing to stop here if none was loaded.
  onApp('willQuit', () => cloner.stopAll());
  return cloner;
}

/**
 * Returns once the installer is launched or the download page is opened; it does not wait for git
 * to be there.
 */
async function installGit(): Promise<'xcode-select' | 'web'> {
  if (process.platform === 'darwin') {
    spawn('/usr/bin/xcode-select', ['--install'], { detached: true, stdio: 'ignore' })
      .on('error', () => {})
      .unref();
    return 'xcode-select';
  }
  await openOutside(`https://git-scm.com/downloads/${process.platform === 'win32' ? 'win' : 'linux'}`);
  return 'web';
}

export { projectsRoot };

export function registerProjectGit(): void {
  let loading: ReturnType<typeof loadCloner> | undefined;
  // Keeps the promise, not the result, so that two first calls at once share one cloner and its
  // limit.
  const cloner = () => (loading ??= loadCloner());
  const projects = () => import('./projects.ts');

  handle('agent:projectsRoot', projectsRoot);
  handle('agent:setProjectsRoot', (sender, folder) => setProjectsRoot(checkPath(folder, fromPhone(sender))));
  handle('agent:createProject', async (_, { name }) => {
    const made = await (await projects()).createProject(projectsRoot(), name);
    // A phone may then list it among the projects.
    allowProjectRoot(made.path);
    await rememberFolder(made.path);
    return made;
  });
  handle('agent:gitLookup', async (_, { url }) => (await projects()).gitLookup(url, { allowFile: allowFile() }));
  handle('agent:cloneStart', async (sender, { url, dest }) => {
    // Resolves once git is launched, so the folder is remembered while the clone may still be
    // running.
    const job = await (await cloner()).start(url, dest, fromPhone(sender));
    await rememberFolder(job.path);
    return job;
  });
  handle('agent:cloneCancel', async (_, { id }) => (await cloner()).cancel(id));
  handle('agent:cloneDiscard', async (_, { id }) => (await cloner()).discard(id));
  // Without a cloner there are no jobs of this run, and without paths nothing to probe, so the
  // module stays unloaded.
  handle('agent:cloneStatus', async (_, probe) => (loading || probe?.length ? (await cloner()).list(probe) : []));
  handle('agent:ensureDir', async (sender, folder) => {
    const path = checkPath(folder.path, fromPhone(sender));
    await ensureDir(path);
    if (!fromPhone(sender)) await rememberFolder(path);
    return { path };
  });
  handle('agent:subfolders', (sender, folder) => subfolders(folder, fromPhone(sender)));
  handle('agent:gitInfo', (_, fresh) => detectGit(fresh === true));
  handle('agent:gitInstall', installGit);
}
