/*
 * Shows what a tool call wrote: pictures inline, and web pages as buttons that open `PagePreview`.
 * Paths are first joined to the root and then sorted by kind, and nothing appears before
 * `serveProject` has been answered. In a hub chat the pictures are read through the shell as
 * blobs, elsewhere they are loaded straight from the project's address. `revision` goes into both
 * ways, so that a rewritten file is fetched anew.
 */
import { tx } from '@lumivane/core/i18n';
import { AppWindow } from 'lucide-react';
import { useEffect, useState } from 'react';
import { isHubChat, useSession } from '../../chat/index.ts';
import { joinRoot, mediaKindOf, shortPath } from '../paths.ts';
import { serveProject, useChatPlace } from '../place.ts';
import { useAnswer } from '../use-answer.ts';
import './media.css';
import { PagePreview } from './PagePreview.tsx';
import { projectFileUrl, readShellMedia } from './project-files.ts';

export interface ToolMediaProps {
  paths: string[];
  root?: string;
  /** Changes when the files were written anew. */
  revision?: number;
}

/** A shell's picture may lie outside the project. */
function ShellPicture({ path, revision }: { path: string; revision?: number | undefined }) {
  const picture = useAnswer(path, () => readShellMedia(path), revision);
  const [url, setUrl] = useState<string>();
  useEffect(() => {
    // No answer yet leaves the address undefined and draws nothing. An answer without content, as
    // `readShellMedia` gives for an SVG, falls back to the project's address.
    if (!picture?.value) return setUrl(picture && projectFileUrl(path, revision));
    const made = URL.createObjectURL(picture.value);
    setUrl(made);
    // The object URL lives as long as this picture, path and revision; without the cleanup each
    // change would keep another blob in memory.
    return () => URL.revokeObjectURL(made);
  }, [picture, path, revision]);
  return url && <img className="content-image" src={url} alt={shortPath(path)} />;
}

/** The pictures and web pages that a call made. */
export function ToolMedia({ paths, root, revision }: ToolMediaProps) {
  const [previewed, setPreviewed] = useState<string>();
  const onHub = useSession(useChatPlace().sessionKey, isHubChat);
  const served = useAnswer(paths.join(), () => serveProject(root));
  const files = paths.map((path) => joinRoot(root, path));
  const images = files.filter((path) => mediaKindOf(path) === 'image');
  const pages = files.filter((path) => mediaKindOf(path) === 'html');
  // Files of other kinds are dropped, so a call that wrote only `notes.txt` leaves no empty box.
  if (!served || images.length + pages.length === 0) return null;
  return (
    <div className="tool-media">
      {images.map((path) =>
        onHub ? (
          <ShellPicture key={path} path={path} revision={revision} />
        ) : (
          <img key={path} className="content-image" src={projectFileUrl(path, revision)} alt={shortPath(path)} />
        ),
      )}
      {pages.map((path) => (
        <button key={path} type="button" className="chat-pill" title={path} onClick={() => setPreviewed(path)}>
          <AppWindow size={14} aria-hidden />
          {tx('预览')} <span>{shortPath(path)}</span>
        </button>
      ))}
      {previewed && <PagePreview path={previewed} onClose={() => setPreviewed(undefined)} />}
    </div>
  );
}
