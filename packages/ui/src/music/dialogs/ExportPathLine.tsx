/*
 * Shows an exported path with a button that reveals it in the file manager. The button depends on
 * the platform's deliver interface and is disabled without it; a rejected reveal goes to
 * reportMusicError.
 */
import { tx } from '@lumivane/core/i18n';
import { FolderOpen } from 'lucide-react';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { isMac } from '../../kit/shortcuts/index.ts';
import { reportMusicError } from '../session/index.ts';

/**
 * The wording is chosen at render time, because both platform and language decide it.
 */
const revealText = (): string => (isMac() ? tx('在访达中显示') : tx('在文件夹中显示'));

/** A written file or folder, and the way to it in the system's file manager. */
export function ExportPathLine({ path }: { path: string }) {
  const deliver = useAppStore((app) => app.platform?.music?.deliver);
  // An empty path renders nothing, so callers can pass one before anything is written.
  if (!path) return null;
  return (
    <p className="mu-dl-path" title={path}>
      <span className="mu-dl-place">
        <bdi>{path}</bdi>
      </span>
      <IconButton
        label={revealText()}
        disabled={!deliver}
        onClick={() => void deliver?.revealExport(path).catch(reportMusicError)}
      >
        <FolderOpen size={14} aria-hidden />
      </IconButton>
    </p>
  );
}
