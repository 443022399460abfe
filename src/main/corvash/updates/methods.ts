import type { InstallMethod, ShellUpdateInfo } from '@lumivane/core/channels';
import type { ShellMeta } from '../catalog/index.ts';

/** The first that fits counts: WinGet, bun and Homebrew all have `node_modules` folders in their trees. */
const MARKS: [InstallMethod, RegExp][] = [
  ['winget', /\/microsoft\/winget\//],
  ['bun', /\/\.bun\//],
  ['npm', /\/(?:node_modules|\.npm-global|\.nvm|\.volta|\.fnm)\/|\/npm\/[^/]+$/],
  ['brew', /\/(?:cellar|caskroom|linuxbrew)\/|^\/(?:opt\/homebrew|usr\/local\/opt)\//],
  ['native', /\/(?:\.local\/bin|\.local\/share|\.claude\/local|claude\/versions)\//],
];

/** Resolve the path's links first: a folder of links is shared by several installers. */
export function installMethod(path = ''): InstallMethod {
  const plain = path.replaceAll('\\', '/').toLowerCase();
  return MARKS.find(([, mark]) => mark.test(plain))?.[0] ?? 'unknown';
}

export const updateCommand = ({ update }: Pick<ShellMeta, 'update'>, method: InstallMethod): string | undefined =>
  update?.[method] ?? update?.fallback;

export function updateInfoOf(meta: Pick<ShellMeta, 'id' | 'update'>, path?: string): ShellUpdateInfo | undefined {
  const method = installMethod(path);
  const command = updateCommand(meta, method);
  return command ? { id: meta.id, method, command } : undefined;
}
