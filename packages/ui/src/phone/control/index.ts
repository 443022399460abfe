export {
  type PhoneControl,
  type PhoneControlPanel,
  type PhoneNative,
  type PhoneProblem,
  type PhoneStatus,
  phoneControlPanel,
} from './retry.ts';
