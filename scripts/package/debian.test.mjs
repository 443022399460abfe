import { execFileSync } from 'node:child_process';
import { existsSync, globSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';

it.skipIf(process.platform !== 'linux')('leaves the parts of a running version until the next update', () => {
  const folder = mkdtempSync(join(tmpdir(), 'debian-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const place = join(folder, 'usr/lib/lumivane');
  const run = (script, step) =>
    execFileSync('sh', [join(import.meta.dirname, 'debian', script), step], { env: { DPKG_ROOT: folder } });
  let installed = [];
  /** As dpkg does: the new files first, then those of the old version go. */
  function install(version) {
    run('preinst', installed.length > 0 ? 'upgrade' : 'install');
    const files = ['dist/index.html', `dist/pages/part ${version}.js`].map((file) => join(place, file));
    for (const file of files) {
      mkdirSync(dirname(file), { recursive: true });
      rmSync(file, { force: true });
      writeFileSync(file, version);
    }
    for (const file of installed) if (!files.includes(file)) rmSync(file);
    installed = files;
    run('postinst', 'configure');
  }
  const parts = () => globSync('dist/pages/*', { cwd: place }).sort();

  install('1');
  expect(parts()).toEqual(['dist/pages/part 1.js']);
  install('2');
  expect(parts()).toEqual(['dist/pages/part 1.js', 'dist/pages/part 2.js']);
  expect(readFileSync(join(place, 'dist/index.html'), 'utf8')).toBe('2');
  install('3');
  expect(parts()).toEqual(['dist/pages/part 2.js', 'dist/pages/part 3.js']);
  for (const file of installed) rmSync(file);
  run('postrm', 'remove');
  expect(existsSync(place)).toBe(false);
});
