import { App, useAppStore } from '@lumivane/ui/app';
import { installAppearance, setAppearance } from '@lumivane/ui/appearance';
import * as pdf from '@lumivane/ui/pdf';
import '../../../packages/ui/src/features.ts';
import { createRoot } from 'react-dom/client';
import { webPlatform } from '../../../src/renderer/platform/web.ts';

const shown = { app: useAppStore, pdf, setAppearance };
export type PdfPage = typeof shown;
Object.assign(window, { shown });

installAppearance();
createRoot(document.getElementById('root') as HTMLElement).render(<App platform={webPlatform()} />);
