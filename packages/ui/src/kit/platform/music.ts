import type { EngineClient } from '@lumivane/tessik-client/client';

/** Music files, the microphone and the instrument library, beside what travels over the engine's own port. */
export interface MusicBridge {
  status(): Promise<unknown>;
  onStatus(handler: (status: unknown) => void): () => void;
  retry(): Promise<unknown>;
  /** Hands the engine's port to a client, again after each restart; gives the function that ends this. */
  connect(client: EngineClient): () => void;
  projects: {
    list(): Promise<unknown>;
    reserve(title: string): Promise<unknown>;
    pick(): Promise<unknown>;
    resolve(path: string): Promise<unknown>;
    touch(path: string, title: string): Promise<unknown>;
    forget(path: string): Promise<unknown>;
    trash(path: string): Promise<unknown>;
    reveal(path: string): Promise<unknown>;
  };
  library: {
    pathFor(file: File): string | null;
    openUrl(address: string): Promise<unknown>;
    pickFolder(): Promise<{ path: string } | { refused: string } | null>;
    downloadsDir(): Promise<string>;
    reveal(path: string): Promise<unknown>;
    previewUrl(path: string): Promise<string>;
  };
  mic: {
    status(): Promise<unknown>;
    ask(): Promise<unknown>;
    openSettings(): Promise<unknown>;
  };
  pickDir(kind: 'voice' | 'vocoder'): Promise<string | null>;
  deliver?: {
    loopPreviewUrl(path: string): Promise<string>;
    pickFiles(kind: string): Promise<string[]>;
    pickSave?(kind: string, name?: string): Promise<string | null>;
    revealExport(path: string): Promise<unknown>;
    pickReference?(): Promise<unknown>;
  };
}
