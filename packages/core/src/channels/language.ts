export interface LanguageRequests {
  'i18n:set': (lang: string, restart?: boolean) => void;
  'i18n:savePack': (lang: string, json: string) => void;
  'i18n:deletePack': (lang: string) => void;
}
