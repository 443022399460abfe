/*
 * Opens a PDF in ranges and lays out a box for each page, which holds a JPEG only while the page
 * is near the part in sight. PdfPreview owns the document and shares it with the pages; in Page,
 * the observer sets near, and near starts or undoes the drawing.
 */
import { tx } from '@lumivane/core/i18n';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { closePdf, openPdf, type PdfDocument, pageJpegBlob, rangesAt } from '../../../library/pdf/index.ts';
import { Spinner } from '../../thread/index.ts';
import { PaneNotice } from '../rows.tsx';

/**
 * In picture pixels. A box 400 wide on a screen of ratio 2 would ask for 800, so 1100 is drawn.
 */
const LEAST_WIDTH = 1100;

/** Drawn while it is near the part in sight. */
function Page({ pdf, number, ratio }: { pdf: PdfDocument; number: number; ratio: number }) {
  const box = useRef<HTMLDivElement>(null);
  const [near, setNear] = useState(false);
  const [picture, setPicture] = useState<string>();
  useEffect(() => {
    // The area watched is the parent's, extended by its own height above and below.
    const options = { root: box.current!.parentElement, rootMargin: '100% 0px' };
    // Several records can arrive at once; the last is the newest.
    const watching = new IntersectionObserver((seen) => setNear(seen.at(-1)!.isIntersecting), options);
    watching.observe(box.current!);
    return () => watching.disconnect();
  }, []);
  useEffect(() => {
    if (!near) return;
    let wanted = true;
    let url = '';
    const width = Math.max(LEAST_WIDTH, box.current!.clientWidth * devicePixelRatio);
    const show = (blob: Blob) => {
      // A picture that comes after the cleanup must not get an address, because nothing would
      // release it.
      if (!wanted) return;
      url = URL.createObjectURL(blob);
      setPicture(url);
    };
    // Pages that only fly past are not drawn.
    const timer = setTimeout(() => pageJpegBlob(pdf, number, width, 0.9).then(show, () => {}), 60);
    return () => {
      wanted = false;
      clearTimeout(timer);
      // Releases the picture's memory; the state is cleared with it, since the address no longer
      // works.
      URL.revokeObjectURL(url);
      setPicture(undefined);
    };
  }, [near, pdf, number]);
  return (
    <div ref={box} style={{ aspectRatio: ratio }}>
      {picture && <img src={picture} alt={tx('第 {n} 页', { n: number })} />}
    </div>
  );
}

/** A PDF's pages below one another; only what they need is read of the file. */
export default function PdfPreview({ url, size, fallback }: { url: string; size: number; fallback: ReactNode }) {
  // Undefined while opening, null after a failure.
  const [opened, setOpened] = useState<{ pdf: PdfDocument; ratio: number } | null>();
  useEffect(() => {
    const leaving = new AbortController();
    const { signal } = leaving;
    const opening = openPdf(rangesAt(url, size), { signal });
    opening
      .then(async (pdf) => {
        // The first page's shape serves for all, so the boxes have their height before the other
        // pages are read.
        const { width, height } = (await pdf.getPage(1)).getViewport({ scale: 1 });
        if (!signal.aborted) setOpened({ pdf, ratio: width / height });
      })
      .catch(() => signal.aborted || setOpened(null));
    return () => {
      leaving.abort();
      // Goes through the promise because the document may still be opening when the view is left.
      opening.then(closePdf).catch(() => {});
    };
  }, [url, size]);
  if (opened === null) return fallback;
  if (!opened) return <PaneNotice icon={<Spinner />} />;
  return (
    <div className="file-pages">
      {Array.from({ length: opened.pdf.numPages }, (_, index) => (
        <Page key={index} {...opened} number={index + 1} />
      ))}
    </div>
  );
}
