// The Debian package, and an archive for every other Linux.
import { execFileSync } from 'node:child_process';
import { chmodSync, cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { desktopEntry } from '../../src/main/desktop-entry/linux.ts';
import { cliBody } from '../../src/main/outside-agents/install.ts';
import { root } from '../steps.mjs';

const PLACE = '/usr/lib/lumivane';
const ICON = '/usr/share/icons/hicolor/scalable/apps/lumivane.svg';

/**
 * Debian says `amd64` for x64, while `linux-arm64` just loses its prefix. In the description,
 * lines after the first must begin with a space.
 */
const control = (version, system, kilobytes) => `Package: lumivane
Version: ${version}
Architecture: ${system === 'linux-x64' ? 'amd64' : system.replace('linux-', '')}
Maintainer: Lumivane
Installed-Size: ${kilobytes}
Depends: chromium | google-chrome-stable | microsoft-edge-stable | brave-browser | vivaldi-stable | chromium-browser, libc6 (>= 2.28), libstdc++6, libatomic1, libasound2 | libasound2t64
Recommends: fonts-noto-cjk, git, libasound2-plugins | pipewire-alsa, pulseaudio-utils, zenity
Section: editors
Priority: optional
Description: read, take notes and think with a library of your own
 Cards with excerpts and notes, mind maps over them, PDFs, documents and
 handwriting, and AI agents that read, write and code beside you. Everything
 is a plain file in a folder that you choose.
`;

function copyright() {
  const licence = join(root, 'LICENSE');
  const own = existsSync(licence)
    ? readFileSync(licence, 'utf8')
    : 'Its makers have not said under which licence it comes.\n';
  return `Lumivane\n\n${own}\nWhat it contains of others comes under their licences: ${PLACE}/NOTICE.txt\n`;
}

/** What the package lays out beside the application, by its place. */
const files = {
  '/usr/bin/lumivane': () => cliBody(`${PLACE}/node`, `${PLACE}/dist/cli/index.cjs`, undefined, false),
  '/usr/share/applications/lumivane.desktop': () => desktopEntry([`${PLACE}/node`, `${PLACE}/start.mjs`], 'lumivane'),
  '/usr/share/doc/lumivane/copyright': copyright,
  [ICON]: () => readFileSync(join(root, 'src', 'renderer', 'icon.svg')),
};

/**
 * Builds the package's whole tree in a temporary folder, has dpkg-deb pack it, and gives the path
 * of the .deb.
 */
function makeDebian(app, { version, system, out, plain }) {
  const tree = mkdtempSync(join(tmpdir(), 'lumivane-debian-'));
  // `mkdtempSync` makes a folder that only its owner can enter, and the tree's own mode goes into
  // the package as that of its root.
  chmodSync(tree, 0o755);
  // `join` keeps an absolute path such as `/usr/bin/lumivane` inside the tree.
  const put = (path, content, mode = 0o644) => {
    mkdirSync(dirname(join(tree, path)), { recursive: true });
    writeFileSync(join(tree, path), content, { mode });
  };
  try {
    for (const [path, content] of Object.entries(files)) put(path, content(), path.includes('/bin/') ? 0o755 : 0o644);
    cpSync(app, join(tree, PLACE), { recursive: true });
    // Measured once the application is in place but before `DEBIAN` exists, so that counts only
    // what gets installed. `du` prints the size, a tab and the path; the apparent size does not
    // hang on the disk's block size.
    const [kilobytes] = execFileSync('du', ['-sk', '--apparent-size', tree], { encoding: 'utf8' }).split('\t');
    put('/DEBIAN/control', control(version, system, kilobytes));
    // dpkg-deb refuses maintainer scripts that cannot be executed.
    for (const name of ['preinst', 'postinst', 'postrm'])
      put(`/DEBIAN/${name}`, readFileSync(join(import.meta.dirname, 'debian', name)), 0o755);
    const file = join(out, `lumivane-${version}-${system}.deb`);
    // The files become root's in the package, though whoever builds it need not be root.
    execFileSync('dpkg-deb', ['--root-owner-group', `-Z${plain ? 'none' : 'xz'}`, '--build', tree, file], {
      stdio: 'inherit',
    });
    return file;
  } finally {
    // Goes even when dpkg-deb fails, as it holds a full copy of the application.
    rmSync(tree, { recursive: true });
  }
}

/**
 * Sorted names, owner 0 and one time for all keep the archive from varying with the disk or the
 * user. The top folder is renamed, so `linux-x64/start.mjs` unpacks as `lumivane/start.mjs`.
 */
function makeArchive(app, { version, system, out }) {
  const file = join(out, `lumivane-${version}-${system}.tar.xz`);
  execFileSync('tar', [
    ...['--create', '--file', file, '--use-compress-program', 'xz -T0', '--directory', dirname(app)],
    ...['--sort=name', '--owner=0', '--group=0', '--numeric-owner', `--mtime=@${process.env.SOURCE_DATE_EPOCH}`],
    ...[`--transform=s,^${basename(app)},lumivane,`, basename(app)],
  ]);
}

/** Packs the laid-out application `app`; gives the path of the package that most install. */
export function make(app, about) {
  // The archive's path is not returned, so `latest.json` lists only the .deb.
  if (!about.plain) makeArchive(app, about);
  return makeDebian(app, about);
}
