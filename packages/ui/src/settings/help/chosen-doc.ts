import { preference } from '../../preferences/index.ts';

export const helpDoc = preference('help-doc', 'sync');
