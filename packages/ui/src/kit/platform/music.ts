import type {
  LocationPick,
  MicStatus,
  MusicOpen,
  MusicProjectEntry,
  MusicStatus,
  ReferencePick,
} from '@lumivane/core/channels';
import type { LibraryPort } from '@lumivane/core/music';
import type { EngineClient } from '@lumivane/tessik-client/client';

/** Music files, the microphone and the instrument library, beside what travels over the engine's own port. */
export interface MusicBridge {
  status(): Promise<MusicStatus>;
  onStatus(handler: (status: MusicStatus) => void): () => void;
  retry(): Promise<MusicStatus>;
  /** Hands the engine's port to a client, again after each restart; gives the function that ends this. */
  connect(client: EngineClient): () => void;
  projects: {
    list(): Promise<MusicProjectEntry[]>;
    reserve(title: string): Promise<MusicOpen>;
    pick(): Promise<MusicOpen | null>;
    resolve(path: string): Promise<MusicOpen>;
    touch(path: string, title?: string): Promise<void>;
    forget(path: string): Promise<void>;
    trash(path: string): Promise<void>;
    reveal(path: string): Promise<void>;
  };
  library: {
    pathFor(file: File): string | null;
    openUrl(address: string): Promise<void>;
    pickFolder(): Promise<LocationPick | null>;
    downloadsDir(): Promise<string>;
    reveal(path: string): Promise<void>;
    previewUrl(path: string): Promise<string>;
    /** A library of the page's own, in place of the engine's. */
    port?(): LibraryPort;
  };
  mic: {
    status(): Promise<MicStatus>;
    ask(): Promise<MicStatus>;
    openSettings(): Promise<void>;
  };
  pickDir(kind: 'voice' | 'vocoder' | 'loops'): Promise<string | null>;
  deliver?: {
    loopPreviewUrl(path: string): Promise<string>;
    pickFiles(kind: string): Promise<string[]>;
    pickSave?(kind: string, name?: string): Promise<string | null>;
    revealExport(path: string): Promise<void>;
    pickReference?(): Promise<ReferencePick | null>;
  };
}
