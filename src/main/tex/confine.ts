import { execFile } from 'node:child_process';
import { existsSync, realpathSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { findProgram } from '../commands/index.ts';

// TeX's own settings keep it from reading other folders only by some of its commands: `\pdfobj` and `\special` put any
// file into the PDF all the same. So the system has to.

const SANDBOX_EXEC = '/usr/bin/sandbox-exec';
const READ = 0b1100;
const RUN = 0b1101;
const WRITE = 0x1fff;
/** What of this a rule for a single file can hold. */
const OF_FILES = 0b111;

const SYSTEM = [
  ...['/usr', '/bin', '/lib', '/lib64', '/nix/store', '/var/lib/texmf', '/var/cache/fontconfig', '/dev/urandom'],
  ...['texmf', 'fonts', 'perl', 'alternatives', 'ld.so.cache', 'localtime', 'papersize'].map((name) => `/etc/${name}`),
  // Tectonic fetches packages.
  ...['ssl', 'ca-certificates', 'resolv.conf', 'hosts', 'nsswitch.conf'].map((name) => `/etc/${name}`),
];

const NO_NEW_PRIVILEGES: Partial<Record<NodeJS.Architecture, number>> = { x64: 157, arm64: 167 };

/** Every Linux with TeX has Perl, which can set up Landlock, the kernel's means for this, before it becomes the program. */
const LANDLOCK = `
my ($prctl, $count) = map { int } splice(@ARGV, 0, 2);
sub must { my $result = shift; $result < 0 and die "Landlock: $!\\n"; $result }
my $rules = must(syscall(444, my $handled = pack('L<2', ${WRITE}, 0), 8, 0));
for (1 .. $count) {
  my ($rights, $path) = splice(@ARGV, 0, 2);
  sysopen(my $place, $path, 0x200000) or next;
  my $rule = pack('L<2l<', -d $path ? $rights : $rights & ${OF_FILES}, 0, fileno($place));
  must(syscall(445, $rules, 1, $rule, 0));
}
must(syscall($prctl, 38, 1, 0, 0, 0));
must(syscall(446, $rules, 0));
exec { $ARGV[0] } @ARGV or die "$ARGV[0]: $!\\n";
`;

export interface Confinement {
  /** The program and arguments that run a command line confined. */
  line(program: string, args: string[]): [program: string, args: string[]];
  env: NodeJS.ProcessEnv;
}

const run = promisify(execFile);

/** The folders with TeX's packages and fonts, and its settings files. */
async function texFolders(): Promise<string[]> {
  const kpsewhich = findProgram('kpsewhich');
  const ask = async (...args: string[]) => (kpsewhich ? (await run(kpsewhich, args)).stdout : '');
  const answers = await Promise.all([ask('-expand-braces=$TEXMF'), ask('-a', 'texmf.cnf')]).catch(() => []);
  return answers.flatMap((answer) => answer.split(/[:\n]/)).map((folder) => folder.replace(/^!!/, '').trim());
}

function environment(output: string): NodeJS.ProcessEnv {
  const kept = Object.entries(process.env).filter(([name]) => /^(?:PATH|HOME|USER|LANG|LC_\w+|TEX\w*)$/.test(name));
  return { ...Object.fromEntries(kept), TMPDIR: output, TEXMFVAR: join(output, 'texmf-var'), shell_escape: 'f' };
}

const quoted = (folders: string[]) =>
  folders.map((folder) => `(subpath "${folder.replace(/[\\"]/g, '\\$&')}")`).join(' ');

/** Lets TeX read one folder besides its own files, and write only its output. Null where the system has no means for it. */
export async function confineTo(folder: string, output: string, engine: string): Promise<Confinement | null> {
  const home = homedir();
  const cache = join(home, process.platform === 'darwin' ? 'Library/Caches' : '.cache', 'Tectonic');
  if (basename(engine) === 'tectonic') await mkdir(cache, { recursive: true });
  const fonts = [join(home, '.fonts'), join(home, '.local/share/fonts'), join(home, 'Library/Fonts')];
  const own = [...(await texFolders()), dirname(realpathSync(engine)), ...fonts].filter((path) => existsSync(path));
  const writable = [output, cache].filter((path) => existsSync(path)).map((path) => realpathSync(path));
  const env = environment(output);

  if (process.platform === 'darwin' && existsSync(SANDBOX_EXEC)) {
    const readable = [realpathSync(folder), ...own.map((path) => realpathSync(path)), ...writable];
    const profile = [
      '(version 1)',
      '(allow default)',
      `(deny file-read-data ${quoted(['/Users', '/Volumes', '/private', home])})`,
      `(allow file-read-data ${quoted([...readable, '/private/etc/ssl', '/private/var/db', '/private/var/select'])})`,
      '(deny file-write*)',
      `(allow file-write* ${quoted(writable)} (literal "/dev/null"))`,
    ].join('\n');
    return { env, line: (program, args) => [SANDBOX_EXEC, ['-p', profile, program, ...args]] };
  }

  const perl = findProgram('perl');
  const prctl = NO_NEW_PRIVILEGES[process.arch];
  if (process.platform !== 'linux' || !perl || !prctl) return null;
  const rules = [
    ...[...SYSTEM, ...own].map((path) => [RUN, path]),
    [READ, folder],
    ...[...writable, '/dev/null'].map((path) => [WRITE, path]),
  ];
  const setUp = ['-e', LANDLOCK, prctl, rules.length, ...rules.flat()].map(String);
  const line: Confinement['line'] = (program, args) => [perl, [...setUp, program, ...args]];
  const works = await run(...line('/bin/sh', ['-c', ':']), { env }).then(
    () => true,
    () => false,
  );
  return works ? { line, env } : null;
}
