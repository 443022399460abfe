/*
 * Lists chosen files and lets the user add or remove them. The component holds no list of its own:
 * picking and removing both pass a new array to onChange, and the parent must hand it back as
 * paths.
 */
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { reportMusicError } from '../session/index.ts';

interface FilesFieldProps {
  label: string;
  /** What the system's dialog offers. */
  kind: 'audio' | 'image' | 'subtitle' | 'wav';
  pick: string;
  paths: readonly string[];
  single?: boolean;
  onChange: (paths: string[]) => void;
}

/**
 * Splits at both kinds of slash, so Windows paths work on every platform.
 */
export const fileName = (path: string): string => path.split(/[\\/]/).at(-1) ?? path;

/** Files that a dialog works on. */
export function FilesField({ label, kind, pick, paths, single, onChange }: FilesFieldProps) {
  const deliver = useAppStore((app) => app.platform?.music?.deliver);
  const choose = async () => {
    // A failed pick is reported and becomes an empty list, which leaves the current files alone.
    const picked = await deliver?.pickFiles(kind).catch((error) => {
      reportMusicError(error);
      return [];
    });
    // In single mode the first pick replaces the old file. Otherwise a, b plus b, c gives a, b, c;
    // paths must be unique since they are the row keys.
    if (picked?.length) onChange(single ? picked.slice(0, 1) : [...new Set([...paths, ...picked])]);
  };
  return (
    <div className="mu-dl-files">
      <div className="mu-dl-field">
        <span>{label}</span>
        <button type="button" className="btn s" disabled={!deliver} onClick={() => void choose()}>
          {pick}
        </button>
      </div>
      {paths.map((path) => (
        <p key={path} title={path}>
          <span>{fileName(path)}</span>
          <IconButton label={tx('移除')} onClick={() => onChange(paths.filter((one) => one !== path))}>
            <X size={13} aria-hidden />
          </IconButton>
        </p>
      ))}
    </div>
  );
}
