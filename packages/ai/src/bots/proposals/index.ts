export {
  checkBotUpdate,
  checkComputerAsk,
  checkQuestions,
  checkRoutineProposal,
  checkSkillProposal,
  type ProposalRequest,
  proposalAnswerText,
  SCREEN_REASONS,
  secretFillNote,
} from './proposals.ts';
