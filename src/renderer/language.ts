import { startPageLanguage } from '@lumivane/ui/platform';

startPageLanguage();
