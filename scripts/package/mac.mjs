// The application as one bundle in a zip, for one kind of Mac. Nobody has tried it on one.
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimes } from './times.mjs';

// It ends at once: as long as it ran, no other double click would reach it.
const opener = `#!/bin/sh
here="$(dirname "$0")"
"$here/node" "$here/../Resources/start.mjs" "$@" > /dev/null 2>&1 &
`;

/** The windows, and the icon in the Dock, are the browser's. A script would have macOS ask for Rosetta without a processor. */
const information = (version, processor) => `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
<key>CFBundleExecutable</key><string>Lumivane</string>
<key>CFBundleIconFile</key><string>lumivane</string>
<key>CFBundleIdentifier</key><string>app.lumivane.desktop</string>
<key>CFBundleName</key><string>Lumivane</string>
<key>CFBundlePackageType</key><string>APPL</string>
<key>CFBundleShortVersionString</key><string>${version}</string>
<key>CFBundleVersion</key><string>${version}</string>
<key>LSArchitecturePriority</key><array><string>${processor}</string></array>
<key>LSMinimumSystemVersion</key><string>13.5</string>
<key>LSUIElement</key><true/>
<key>NSMicrophoneUsageDescription</key><string>Lumivane records what you sing and play.</string>
</dict></plist>
`;

/** Packs the laid-out application `app`; gives the archive's path. */
export function make(app, { version, system, out }) {
  const work = mkdtempSync(join(tmpdir(), 'lumivane-mac-'));
  try {
    const contents = join(work, 'Lumivane.app', 'Contents');
    const [resources, programs] = ['Resources', 'MacOS'].map((name) => join(contents, name));
    cpSync(app, resources, { recursive: true });
    mkdirSync(programs);
    renameSync(join(resources, 'node'), join(programs, 'node'));
    writeFileSync(join(programs, 'Lumivane'), opener, { mode: 0o755 });
    cpSync(join(app, 'packages', 'runtime', 'src', 'bundle', 'icon.icns'), join(resources, 'lumivane.icns'));
    writeFileSync(join(contents, 'Info.plist'), information(version, system === 'mac-arm64' ? 'arm64' : 'x86_64'));
    setTimes(work);
    const file = join(out, `Lumivane-${version}-macOS-${system.replace('mac-', '')}.zip`);
    rmSync(file, { force: true });
    const names = execFileSync('find', ['Lumivane.app'], { cwd: work, encoding: 'utf8', maxBuffer: 1e8 });
    const input = names.trimEnd().split('\n').sort().join('\n');
    execFileSync('zip', ['-qXy', file, '-@'], { cwd: work, input, env: { ...process.env, TZ: 'UTC' } });
    return file;
  } finally {
    rmSync(work, { recursive: true });
  }
}
