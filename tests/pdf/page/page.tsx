/*
 * Renders the whole application on the web platform and puts a small handle on the window for
 * tests. Through it they add PDFs, which are decoded from base64 and imported one after another
 * into a new set.
 */
import '@lumivane/ui';
import { App, useAppStore } from '@lumivane/ui/frame/app';
import * as pdf from '@lumivane/ui/library/pdf';
import { createRoot } from 'react-dom/client';
import { webPlatform } from '../../../src/renderer/platform/web.ts';

const SET = '书架';

/** Puts PDFs into a new set and opens the first one. */
async function addSources(files: [name: string, base64: string][]): Promise<void> {
  const { vault, openSet, patch } = useAppStore.getState();
  if (!vault) throw new Error('no library');
  await vault.createSet(SET);
  const paths: string[] = [];
  for (const [name, base64] of files) {
    const bytes = Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0));
    paths.push((await vault.importSource(SET, name, bytes)).path);
  }
  openSet(SET);
  // The first file is opened under the path that the import returned, and an empty list opens
  // nothing.
  patch({ source: paths[0] ?? null, view: 'read' });
}

const shown = { app: useAppStore, pdf, SET, addSources };
export type PdfPage = typeof shown;
Object.assign(window, { shown });

createRoot(document.getElementById('root') as HTMLElement).render(<App platform={webPlatform()} />);
