/**
 * Turns pasted text into an address that git can clone, or into the owner and name of a GitHub
 * repository. Both exports strip blanks and quotes first. One cuts a whole clone command down to
 * its address and rewrites known web hosts to one https form, leaving other addresses as they are;
 * the other answers null unless both names fit their patterns.
 */
const QUOTES = /^['"`]+|['"`]+$/g;
/**
 * The word after one of these is the option's value, not the address. The form `--depth=1` holds
 * its own value and rightly finds no match here.
 */
const TAKES_A_VALUE = new Set([
  ...['-b', '-c', '-o', '-j'],
  ...['--depth', '--branch', '--origin', '--jobs', '--config', '--template', '--reference'],
  ...['--separate-git-dir', '--filter'],
]);

const unquote = (text: string): string => text.trim().replace(QUOTES, '').trim();

/** The address in a pasted `git clone …` command. */
function addressOf(command: string): string {
  const words = command
    .trim()
    .split(/\s+/)
    .map((word) => word.replace(QUOTES, ''));
  for (let at = 0; at < words.length; at++) {
    const word = words[at] as string;
    if (!word.startsWith('-')) return word;
    if (TAKES_A_VALUE.has(word)) at++;
  }
  return '';
}

const withoutGit = (name: string): string => name.replace(/\.git$/, '');

/** What to clone for a pasted address or command; empty when it names none. */
export function normalizeCloneUrl(text: string): string {
  const plain = unquote(text);
  const command = /^git\s+clone(?:\s+(.*))?$/is.exec(plain);
  const address = command ? addressOf(command[1] ?? '') : plain;

  const bare = /^(?:www\.)?((?:github|gitlab|bitbucket)\.(?:com|org))\/([^/\s]+)\/([^/\s?#]+)(?:[/?#]\S*)?$/i.exec(
    address,
  );
  if (bare) {
    const [, host, owner, repo] = bare as unknown as [string, string, string, string];
    // The pattern also lets pairs such as `github.org` through, which must not be rewritten.
    const known = ['github.com', 'gitlab.com', 'bitbucket.org'].includes(host.toLowerCase());
    if (known) return `https://${host.toLowerCase()}/${owner}/${withoutGit(repo)}.git`;
  }
  const web = /^https?:\/\/(?:www\.)?github\.com\/([^/\s?#]+)\/([^/\s?#]+)/i.exec(address);
  return web ? `https://github.com/${web[1]}/${withoutGit(web[2] as string)}.git` : address;
}

const OWNER = /^[a-z\d](?:[a-z\d-]{0,38})$/i;
const REPO = /^[\w.-]{1,100}$/;

/** The owner and name of a GitHub repository in any form that people paste. */
export function parseGithubRepo(text: string): { owner: string; repo: string } | null {
  const path = unquote(text)
    .replace(/^git clone /i, '')
    .replace(/^git@github\.com:|^(?:https?:\/\/)?(?:www\.)?github\.com\//i, '')
    .replace(/[#?].*$/s, '')
    .replace(/\/+$/, '');
  const [owner = '', name = ''] = path.split('/');
  const repo = withoutGit(name);
  // `.` and `..` fit REPO, so they need their own test. A missing name is empty and fails REPO.
  return OWNER.test(owner) && REPO.test(repo) && !/^\.{1,2}$/.test(repo) ? { owner, repo } : null;
}
