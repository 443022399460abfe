// Names those whose work an installed application brings along, with their licences.
import { globSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { root } from '../steps.mjs';

const ANY = /(?<!\.(?:[cm]?[jt]s|json|map))$/;
const LICENCES = /(?:licen[cs]e|copying|copyright|notice).*(?<!\.(?:[cm]?[jt]s|json|map))$/i;
const RULE = `\n\n${'-'.repeat(80)}\n\n`;

/** Some have a folder full of them. */
const textsIn = (folder, names) =>
  readdirSync(folder, { withFileTypes: true })
    .filter(({ name }) => names.test(name))
    .sort((a, b) => (a.name < b.name ? -1 : 1))
    .flatMap((entry) => {
      const path = join(folder, entry.name);
      return entry.isDirectory() ? textsIn(path, ANY) : readFileSync(path, 'utf8').trim();
    });

/** A package's name with its licence; some tell that only in what else they say of themselves. */
function noticeOf(manifest) {
  const { name, version, license, author, homepage } = JSON.parse(readFileSync(manifest, 'utf8'));
  const folder = dirname(manifest);
  const texts = textsIn(folder, LICENCES);
  const maker = [author?.name ?? author, homepage].filter(Boolean).join(', ');
  return {
    head: `${name} ${version} (${license?.type ?? license ?? 'see below'})${maker && `, by ${maker}`}`,
    text: (texts.length > 0 ? texts : textsIn(folder, /^readme/i)).join('\n\n'),
  };
}

/** Packages by the same licence's text share it. */
function packagesIn(folder) {
  const manifests = globSync('**/node_modules/{*,@*/*}/package.json', { cwd: folder }).sort();
  const byText = Map.groupBy(
    manifests.map((manifest) => noticeOf(join(folder, manifest))),
    ({ text }) => text,
  );
  return [...byText].map(([text, notices]) => `${[...new Set(notices.map(({ head }) => head))].join('\n')}\n\n${text}`);
}

/** What the README says of works that are no packages. */
function otherWorks() {
  const [, section] = /^## Others' work in it\n([\s\S]+?)(?=^## |$(?![\s\S]))/m.exec(
    readFileSync(join(root, 'README.md'), 'utf8'),
  );
  return section.trim();
}

/** The pages' part is written when they are built. */
export function writeNotice(folder) {
  const pages = join(folder, 'dist', 'pages', 'licences.md');
  const gnu = ['LGPL-3', 'GPL-3'].map((name) => readFileSync(join('/usr/share/common-licenses', name), 'utf8').trim());
  const parts = [
    'Lumivane contains the work of others. Each part comes under its own licence.',
    otherWorks(),
    ...packagesIn(folder),
    readFileSync(pages, 'utf8').trim(),
    ...gnu,
  ];
  writeFileSync(join(folder, 'NOTICE.txt'), `${parts.join(RULE)}\n`);
  rmSync(pages);
}
