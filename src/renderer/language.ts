import { startPageLanguage } from '@lumivane/ui/kit/platform';

startPageLanguage();
