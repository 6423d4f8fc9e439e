// What one message may carry. The composer refuses more before sending, the chat engine when it gets it.

export const MAX_COMMANDS_PER_MESSAGE = 16;
export const MAX_SKILLS_PER_MESSAGE = 8;
export const MAX_SKILL_ATTACHMENT_BYTES = 200_000;

export const TOO_MANY_COMMANDS = `Use up to ${MAX_COMMANDS_PER_MESSAGE} commands in one message.`;
export const TOO_MANY_SKILLS = `Attach up to ${MAX_SKILLS_PER_MESSAGE} skills in one message.`;
export const SKILLS_TOO_LARGE =
  'Attached skills are too large to send together (limit 200 KB). Remove a skill and send again.';
