export const isDrivePath = (path: string): boolean => /^[a-z]:[/\\]/i.test(path);

/** The drive or network share that a Windows path with forward slashes begins with; else empty. */
export const driveOf = (path: string): string =>
  (isDrivePath(path) ? path.slice(0, 2) : (/^\/\/[^/]+\/[^/]+/.exec(path)?.[0] ?? '')).toLowerCase();

/** Spelled so that names which some disk takes for the same compare equal. */
export const foldPath = (path: string): string => path.normalize('NFC').toUpperCase().toLowerCase();

/** Resolves `.` and `..` of an absolute path with forward slashes by its text alone. */
export function collapse(path: string, drive = isDrivePath(path) ? driveOf(path) : ''): string {
  const segments: string[] = [];
  for (const segment of path.slice(drive.length).split('/')) {
    if (segment === '..') segments.pop();
    else if (segment !== '' && segment !== '.') segments.push(segment);
  }
  return `${drive}/${segments.join('/')}`;
}

/**
 * What Windows opens for a path, absolute and with forward slashes. Null for what no folder holds under that name: a
 * stream, a provider's item, a device, a share that is not among the known ones.
 */
export function windowsPath(written: string, base: string | null, shares: readonly string[]): string | null {
  const path = written
    .replaceAll('\\', '/')
    .replace(/^\/\/[?.]\/(?=[a-z]:\/)/i, '')
    .replace(/^\/\/[?.]\/unc\//i, '//');
  const drive = driveOf(path);
  if (path.startsWith('//') && !shares.includes(drive)) return null;
  const current = base === null ? '' : driveOf(base);
  let joined = path;
  if (drive === '') {
    // `c:name` lies in the current folder of that drive.
    const inFolder = current && path.toLowerCase().startsWith(current) ? path.slice(current.length) : path;
    if (path.startsWith('/')) joined = `${current || 'c:'}${path}`;
    else if (base === null) return null;
    else joined = `${base}/${inFolder}`;
  }
  const start = driveOf(joined);
  const names = joined.slice(start.length).split('/');
  // Windows leaves out dots and blanks at the end of a name.
  const plain = names.map((name) => (/^\.{1,2}$/.test(name) ? name : name.replace(/[. ]+$/, '')));
  const isOdd = plain.some((name, at) => name.includes(':') || (name === '' && names[at] !== ''));
  return isOdd ? null : start + plain.join('/');
}

/** As `/a/b`, `x:/a/b` or `//server/share/a`; null for a path that cannot be made absolute, which lies outside every root. */
export function normalizeAbsPath(path: string, base: string, windows = false): string | null {
  if (path === '' || path.includes('\0') || path.startsWith('~')) return null;
  const written = path.replaceAll('\\', '/');
  const folder = base.replaceAll('\\', '/');
  if (windows) {
    const isFixed = written.startsWith('/') || isDrivePath(written);
    if (!isFixed && !folder) return null;
    const joined = windowsPath(written, folder || null, [driveOf(folder || written)]);
    return joined === null ? null : collapse(joined, driveOf(joined));
  }
  const isAbsolute = (text: string) => text.startsWith('/') || isDrivePath(text);
  const joined = isAbsolute(written) ? written : folder && `${folder}/${written}`;
  return isAbsolute(joined) ? collapse(joined) : null;
}

/** What is left of `path` below `folder`, both normalised: empty for the folder itself, null outside it. */
export function below(folder: string, path: string): string | null {
  const prefix = folder.endsWith('/') ? folder : `${folder}/`;
  const head = `${path}/`.slice(0, prefix.length);
  const same = driveOf(folder) ? head.toLowerCase() === prefix.toLowerCase() : head === prefix;
  return same ? path.slice(prefix.length) : null;
}

export const contains = (folder: string, path: string): boolean => below(folder, path) !== null;

/** As `/a/b/`, spelled so that names which macOS or Windows take for the same compare equal. */
function comparable(path: string): string {
  const names = foldPath(path)
    .replace(/[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]/g, '')
    .split(/[/\\]/)
    .map((name) => {
      const [stem = ''] = name.split(':', 1);
      let end = stem.length;
      while (end > 0 && (stem[end - 1] === '.' || stem[end - 1] === ' ')) end -= 1;
      return stem.slice(0, end).replace(/^(git|claude|ssh)~\d$/, '.$1');
    });
  return `/${names.filter(Boolean).join('/')}/`;
}

const anyOf = (list: string) => {
  const entries = list.split(/,\s+/).map((entry) => `/${entry}/`);
  return (path: string) => entries.some((entry) => path.includes(entry));
};

const isStartUpItem = anyOf(`.bashrc, .bash_profile, .bash_login, .bash_logout, .profile, .zshrc, .zshenv, .zprofile,
  .zlogin, .xprofile, .config/fish, .config/autostart, .config/systemd, library/launchagents, library/launchdaemons,
  library/startupitems, start menu/programs/startup, windowspowershell, documents/powershell, system32/tasks,
  etc/crontab, etc/cron.d, etc/cron.daily, etc/cron.hourly, var/spool/cron, etc/systemd, etc/init.d, etc/rc.local,
  etc/profile, etc/profile.d, .git/hooks`);

const isSecuritySetting = anyOf(`.ssh, .gnupg, .aws, .azure, .kube, .netrc, .git-credentials, .docker/config.json,
  .config/gcloud, .config/gh, .claude/.credentials.json, .codex/auth.json, .pi/agent/auth.json,
  .gemini/oauth_creds.json, .local/share/keyrings, library/keychains, com.apple.tcc, etc/sudoers, etc/sudoers.d,
  etc/shadow, etc/passwd, etc/pam.d, etc/ssh, etc/hosts, system32/config`);

/** Files that decide what agents, git, editors and package managers run. Even `git status` runs `post-index-change`. */
const isToolSetting = anyOf(`.git, .gitconfig, .config/git, .husky, .githooks, post-index-change,
  .claude, .claude.json, .mcp.json, .codex, .cursor, .gemini, .pi, .lumivane/agents, .lumivane/skills,
  .lumivane/workflows, .vscode, .envrc, .npmrc, .ripgreprc`);

/** The effect of changing a place that needs the owner's word every time. */
export function floorEffect(path: string): 'persistence' | 'security_setting' | null {
  const name = comparable(path);
  if (isSecuritySetting(name)) return 'security_setting';
  return isStartUpItem(name) ? 'persistence' : null;
}

/** Whether a change here could make something run later, or weaken a protection. */
export const isProtectedPath = (path: string): boolean => floorEffect(path) !== null || isToolSetting(comparable(path));

export const isHarmlessTarget = (target: string): boolean => /^\/dev\/(null|stdout|stderr)$/.test(target);
