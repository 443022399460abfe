/*
 * Shows one HTML file of a project in a sandboxed iframe, alone or in a dialog. The content comes
 * either as an address that the frame loads directly or as text that has been through
 * `lockedPage`. In the second case the frame loads `widget-host.html` and says hello, and only
 * then is the text posted to it. Until the answer is there a spinner stands in the frame's place,
 * and a note if nothing could be read.
 */
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { IconButton, Modal } from '../../../kit/controls/index.ts';
import { toPageAddress } from '../../../kit/platform/index.ts';
import { Spinner } from '../marks.tsx';
import { shortPath } from '../paths.ts';
import { agentBridge, isPhonePage } from '../place.ts';
import { useAnswer } from '../use-answer.ts';
import { lockedPage } from './locked-page.ts';
import './media.css';
import { readProjectFile, readShellMedia } from './project-files.ts';

const NO_NETWORK =
  "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data: blob:; font-src data:; " +
  "form-action 'none'";

async function frameContent(path: string): Promise<{ src: string } | { html: string } | null> {
  const previewUrl = agentBridge()?.previewUrl;
  // With a `previewUrl` outside a phone page, the project isn't read as text: when no address
  // comes back, only `readShellMedia` is still tried.
  if (previewUrl && !isPhonePage()) {
    const address = await previewUrl(path, true);
    if (address) return { src: toPageAddress(address) };
  }
  const file =
    ((!previewUrl || isPhonePage()) && (await readProjectFile(path))) || (await readShellMedia(path).catch(() => null));
  return file && { html: lockedPage(await file.text(), NO_NETWORK) };
}

/** A web page of a project, in a frame that reaches neither the network nor the application. */
export function PageFrame({ path }: { path: string }) {
  const content = useAnswer(path, () => frameContent(path));
  const frame = useRef<HTMLIFrameElement>(null);
  const page = content?.value;
  useEffect(() => {
    // A page that has an address of its own is loaded by `src` and needs no handshake.
    if (!page || !('html' in page)) return;
    const give = ({ source, data }: MessageEvent) => {
      if (source !== frame.current?.contentWindow || data?.t !== 'hello') return;
      // The sandbox has no `allow-same-origin`, so the frame's origin is opaque and no target but
      // `*` would match it. The check of `source` above is what ties the exchange to this frame.
      frame.current?.contentWindow?.postMessage({ t: 'init', nonce: '', html: page.html, whole: true }, '*');
    };
    window.addEventListener('message', give);
    return () => window.removeEventListener('message', give);
  }, [page]);
  if (!page) return <div className="page-frame empty">{content ? tx('文件不在了') : <Spinner />}</div>;
  return (
    <iframe
      ref={frame}
      key={path}
      className="page-frame"
      title={shortPath(path)}
      sandbox="allow-scripts"
      referrerPolicy="no-referrer"
      // Widgets' own page can connect to nothing.
      src={'src' in page ? page.src : new URL('widget-host.html', location.href).href}
    />
  );
}

export function PagePreview({ path, onClose }: { path: string; onClose: () => void }) {
  return (
    <Modal title={<span title={path}>{shortPath(path)}</span>} width={1200} onClose={onClose}>
      <IconButton className="page-preview-close" label={tx('关闭')} onClick={onClose}>
        <X size={16} />
      </IconButton>
      <PageFrame path={path} />
    </Modal>
  );
}
