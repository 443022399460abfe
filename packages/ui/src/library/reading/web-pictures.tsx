import { tx } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { createContext, type ReactNode, use, useMemo, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';

interface WebPictures {
  /** Nothing of the source may load from the network yet. */
  held: boolean;
  /** To be called when something was held back. */
  onHeld(): void;
}

const Context = createContext<WebPictures>({ held: false, onHeld() {} });

/** How a reader treats the pictures from the web in its source. */
export const useWebPictures = (): WebPictures => use(Context);

export const WebPicturesBar = ({ onLoad }: { onLoad: () => void }) => (
  <p className="held-pictures" role="status">
    {tx('网上的图片没有加载：加载时，图片的网址可能带出内容。')}{' '}
    <button type="button" className="btn s" onClick={onLoad}>
      {tx('从网络加载')}
    </button>
  </p>
);

/** Keeps a source that an agent has brought from the network until the user lets it load: addresses can carry words out. */
export function WebPicturesOnClick({
  set,
  source,
  children,
}: {
  set: string;
  source: SourceEntry;
  children: ReactNode;
}) {
  const vault = useAppStore((app) => app.vault);
  const isAgents = useAppStore((app) => app.vault?.isFromAgent(set, source.path) ?? false);
  const [allowed, setAllowed] = useState(false);
  const [missing, setMissing] = useState(false);
  const held = isAgents && !allowed;
  const pictures = useMemo(() => ({ held, onHeld: () => setMissing(true) }), [held]);
  const allow = () => {
    setAllowed(true);
    // Where that can't be written, the next window asks again.
    vault?.adoptFromAgent(set, source.path).catch(console.warn);
  };
  return (
    <Context value={pictures}>
      {children}
      {held && missing && <WebPicturesBar onLoad={allow} />}
    </Context>
  );
}
