import { tx } from '@lumivane/core/i18n';
import { startPageLanguage } from '@lumivane/ui/kit/platform';

startPageLanguage();
document.getElementById('root')?.append(tx('这个版本还不能从手机连接。'));
