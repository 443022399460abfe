/*
 * Plays dpkg's part in a temporary folder, with the package's real preinst, postinst and postrm
 * scripts run against it. Each install writes one page part named after its version and deletes
 * the one before, so any older part still there was kept by the scripts. A copy of `sleep` stands
 * in for the application's `node`, which lets the test hold a version running across updates.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  copyFileSync,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';

it.skipIf(process.platform !== 'linux')(
  'leaves the parts of each running version until an update after its end',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'debian-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const place = join(folder, 'usr/lib/lumivane');
    // A script that ends with an error makes this throw, which fails the test.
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
      // Writing over a running program fails on Linux; unlinking it first leaves the old file to
      // its process.
      rmSync(join(place, 'node'), { force: true });
      copyFileSync('/bin/sleep', join(place, 'node'));
      // `index.html` is in both lists and stays; only the old part goes.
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

    const running = spawn(join(place, 'node'), ['60']);
    onTestFinished(() => running.kill());
    await once(running, 'spawn');
    install('4');
    install('5');
    // Version 3 still runs, so its part outlives two updates, where otherwise only the previous
    // version's would remain.
    expect(parts()).toEqual(['dist/pages/part 3.js', 'dist/pages/part 4.js', 'dist/pages/part 5.js']);
    running.kill();
    // `kill` only sends the signal, and the next install must find the process gone.
    await once(running, 'exit');
    install('6');
    expect(parts()).toEqual(['dist/pages/part 5.js', 'dist/pages/part 6.js']);
    for (const file of installed) rmSync(file);
    // `node` and part 5 are not in `installed`, so they are left for postrm.
    run('postrm', 'remove');
    expect(existsSync(place)).toBe(false);
  },
);
