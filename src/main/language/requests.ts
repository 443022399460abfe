import { getLang, isLang, type Lang, parsePack } from '@lumivane/core/i18n';
import { choiceFile, packFile, packFolder, useLang } from '../language-choice/index.ts';

export interface LanguagePorts {
  data(): string;
  makeFolder(path: string): Promise<void>;
  saveFile(path: string, text: string): Promise<void>;
  saveFileNow(path: string, text: string): void;
  removeFile(path: string): Promise<void>;
  /** Whether nothing is lost with a restart, or the user wants it all the same. */
  mayRestart(): Promise<boolean>;
  /** Starts the application anew: texts for models were fixed when it started. */
  restart(): void;
  /** Texts that the main process shows are other ones from now on. */
  changed(): void;
}

/** What pages ask about the interface language. Ids that are no interface language are ignored. */
export function languageRequests(ports: LanguagePorts) {
  const remember = (lang: Lang) => {
    try {
      ports.saveFileNow(choiceFile(ports.data()), JSON.stringify({ lang }));
    } catch {
      // The choice then holds for this run only.
    }
  };

  return {
    /** False when the user goes on in the language that they have. */
    async set(lang: string, restart?: boolean): Promise<boolean> {
      if (!isLang(lang)) return true;
      const other = lang !== getLang();
      if (other && restart && !(await ports.mayRestart())) return false;
      useLang(ports.data(), lang);
      if (other && restart) ports.restart();
      remember(lang);
      if (other) ports.changed();
      return true;
    },

    async savePack(lang: string, json: string): Promise<void> {
      if (!isLang(lang)) return;
      parsePack(json);
      await ports.makeFolder(packFolder(ports.data()));
      await ports.saveFile(packFile(ports.data(), lang), json);
      if (lang !== getLang()) return;
      useLang(ports.data(), lang);
      ports.changed();
    },

    async deletePack(lang: string): Promise<void> {
      if (isLang(lang)) await ports.removeFile(packFile(ports.data(), lang));
    },
  };
}
