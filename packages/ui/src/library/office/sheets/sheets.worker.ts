import { answerWith } from '../worker-calls.ts';
import { readSheets } from './workbook.ts';

answerWith(readSheets);
