import { code } from '@varnok/shell/bridge';

const SIDE_QUESTION_PROMPT = [
  'Suggest two short, distinct side questions that the USER could ask about the current task.',
  "Use the user's latest language and make the questions specific to the conversation so far.",
  "Write each question in the user's voice. Avoid unsupported assumptions. Do not answer the questions.",
  'Return only a JSON array of two strings, each ending in a question mark and at most 110 characters.',
].join(' ');

const MAX_LENGTH = 110;
const IDEAS = 2;

/** Questions the user might have about the task. None when the agent has nothing usable to offer. */
export async function suggestSideQuestions(folder: string, session: string): Promise<string[]> {
  try {
    const question = SIDE_QUESTION_PROMPT;
    const answer = await code.call('session.aside', { directory: folder, session, question, short: true });
    return readIdeas(String(answer));
  } catch {
    return [];
  }
}

export function readIdeas(answer: string): string[] {
  const json = answer
    .trim()
    .replace(/^```(?:json)?\s*/i, '')
    .replace(/\s*```$/, '');
  const listed: unknown = JSON.parse(json);
  if (!Array.isArray(listed)) return [];
  const questions = listed
    .flatMap((entry) => (typeof entry === 'string' ? [entry.trim()] : []))
    .filter((question) => question.length <= MAX_LENGTH && /^.*[?？]$/.test(question));
  return [...new Set(questions)].slice(0, IDEAS);
}
