import type { ServiceEntry } from '../service-app';

/** Services that let an application register itself, so that users need no more than their account there. */
export const serviceEntries: readonly ServiceEntry[] = [
  {
    id: 'linear',
    name: 'Linear',
    description: 'Issues, projects and cycles of your team',
    address: 'https://mcp.linear.app/mcp',
    examples: [
      { title: 'Find my open issues', description: 'And say which one to begin with', write: false },
      { title: 'Read what the issue asks for', description: 'Before you change the code', write: false },
      { title: 'Write an issue for this fault', description: 'With steps that show it', write: true },
    ],
  },
  {
    id: 'notion',
    name: 'Notion',
    description: 'Pages, notes and tables of your workspace',
    address: 'https://mcp.notion.com/mcp',
    examples: [
      { title: 'Find the notes on this feature', write: false },
      { title: 'Read our style guide', description: 'And write the texts by it', write: false },
      { title: 'Add today’s changes to the log', write: true },
    ],
  },
  {
    id: 'sentry',
    name: 'Sentry',
    description: 'Errors of your applications, with their traces',
    address: 'https://mcp.sentry.dev/mcp',
    examples: [
      { title: 'Find the newest errors', description: 'Of this project, the most frequent first', write: false },
      { title: 'Read the trace of an error', description: 'And find its cause in the code', write: false },
    ],
  },
  {
    id: 'jira',
    name: 'Jira',
    description: 'Tickets, boards and sprints',
    address: 'https://mcp.atlassian.com/v1/mcp',
    examples: [
      { title: 'Find the tickets of this sprint', write: false },
      { title: 'Read the ticket of this branch', write: false },
      { title: 'Say in the ticket what changed', write: true },
    ],
  },
];
