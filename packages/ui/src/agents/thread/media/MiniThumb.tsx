/*
 * Shows a small picture from an address or a project path, or the fallback while there is none or
 * after a failure. If no address is at hand at the start, a thumbnail is requested once the place
 * becomes visible.
 */
import { type ReactNode, useRef, useState } from 'react';
import { useWhenVisible } from '../visibility.ts';
import './media.css';
import { projectFileUrl, thumbnailUrl } from './project-files.ts';

export interface MiniThumbProps {
  path?: string;
  url?: string;
  /** Shown while there is no picture. */
  fallback: ReactNode;
}

function Thumb({ path, url, fallback }: MiniThumbProps) {
  const place = useRef<HTMLSpanElement>(null);
  const [source, setSource] = useState(() => url ?? (path && projectFileUrl(path)));
  const [failed, setFailed] = useState(false);
  useWhenVisible(place, () => {
    if (path && !source) thumbnailUrl(path).then(setSource, () => setFailed(true));
  });
  return (
    <span ref={place} className="mini-thumb">
      {source && !failed ? (
        <img src={source} alt="" loading="lazy" decoding="async" onError={() => setFailed(true)} />
      ) : (
        fallback
      )}
    </span>
  );
}

/**
 * Thumb sets its source only when mounted, so the key forces a new one for another path or
 * address. Without it the old picture or failure would remain.
 */
export const MiniThumb = (props: MiniThumbProps) => <Thumb key={`${props.path}|${props.url}`} {...props} />;
