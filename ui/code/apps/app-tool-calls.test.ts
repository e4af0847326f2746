/*
 * Pins down how a tool's name and input become labels and a question, which names are refused, and
 * what permission records and failure texts yield. App names live in one shared map, so names
 * added by one case remain for the cases after it.
 */
import { expect, it } from 'vitest';
import { addAppNames, appDisplayName, appIdOfToolName } from './app-names';
import { appFailureCode, describeAppTool, toolAppOf } from './app-tool-calls';

const own = (rest: string) => `varnok-app-0123456789abcdef_${rest}`;

// "merge" is in no row of write verbs, so that call gets the general wording. "linear_add_" leaves
// nothing after its verb, so the label names the app alone.
it.each([
  ['varnok-apps_find_actions', undefined, 'Searching your apps', undefined],
  ['varnok-apps_find_actions', { app: 'slack' }, 'Finding Slack actions', undefined],
  [
    'varnok-apps_w-run_action',
    { action: 'LINEAR_CREATE_ISSUE' },
    'Creating issue in Linear',
    'Create issue in Linear?',
  ],
  ['varnok-apps_w-run_action', { action: 'GITHUB_MERGE_PULL_REQUEST' }, 'Changing GitHub', 'Make a change in GitHub?'],
  ['varnok-apps_read_action', { action: 'GITHUB_LIST_ISSUES' }, 'Searching issues in GitHub', undefined],
  [own('w-linear_update_issue'), undefined, 'Updating issue in Linear', 'Update issue in Linear?'],
  [own('w-linear_add_'), undefined, 'Creating Linear', 'Create Linear?'],
  [own('slack_list_channels'), undefined, 'Searching in Slack', undefined],
  [own('linear_get_issue'), undefined, 'Reading an issue in Linear', undefined],
  [own('linear_get_user'), undefined, 'Reading Linear', undefined],
  [own('apps_read_action'), { action: 'notion_retrieve_page' }, 'Reading a page in Notion', undefined],
])('says what %s %j does', (tool, input, label, question) => {
  const call = describeAppTool(tool, undefined, input);
  expect([call?.labels[0], call?.question]).toEqual([label, question]);
});

// "frobnicate" starts with no known app's prefix. The two long names fail on their hex part: one
// has 15 digits instead of 16, the other has capitals.
it.each([
  ['varnok-apps_read_action', { action: 'frobnicate' }],
  ['varnok-app-0123456789abcde_linear_get_issue', undefined],
  ['varnok-app-0123456789ABCDEF_linear_get_issue', undefined],
  [undefined, undefined],
  ['constructor', undefined],
])('takes %s for no tool of an app', (tool, input) => {
  expect(describeAppTool(tool, undefined, input)).toBeUndefined();
});

// The general tool prefers the app in its input, so slack wins over jira. The app's own tool
// prefers the context, so jira wins over the slack in its name.
it('lets the input name the app in one form and the context in the other', () => {
  const known = { id: 'jira', name: 'Jira' };
  expect(describeAppTool('varnok-apps_read_action', known, { app: 'slack', action: 'x' })?.app).toBe('slack');
  expect(describeAppTool(own('slack_list_channels'), known)).toMatchObject({ app: 'jira', nameOfApp: 'Jira' });
});

it('takes names from app lists and leaves out what is no name', () => {
  // The name of 101 characters is over the limit of 100, so google is shown by its capitalised id.
  addAppNames([
    { id: 'trello', name: ' Trello ' },
    { id: 'google', name: 'x'.repeat(101) },
    { id: 'Bad Id', name: 'Bad' },
  ]);
  expect(['trello', 'google', 'my-app'].map(appDisplayName)).toEqual(['Trello', 'Google', 'My app']);
  addAppNames([{ id: 'google', name: 'Google' }]);
  // The prefix of google is "google_" with the underscore, which this text does not start with.
  expect(appIdOfToolName('googledrive_find_file')).toBe('googledrive');
});

// The marker must be the first key, written without blanks and with a listed code. Text in front
// of the brace does no harm.
it.each([
  ['Failed: {"varnokAppFailure":"expired","at":1}', 'expired'],
  ['{"varnokAppFailure": "expired"}', undefined],
  ['{"a":1,"varnokAppFailure":"expired"}', undefined],
  ['{"varnokAppFailure":"quota"}', undefined],
])('finds the reason in %s: %s', (text, code) => {
  expect(appFailureCode(text)).toBe(code);
});

it('reads the account and the target of a permission', () => {
  const app = {
    id: 'linear',
    name: 'Linear',
    accountLabel: 'ines\t@example',
    resource: { label: 'A', url: 'http://a' },
  };
  // The tab spoils the account label and plain http spoils the target, yet the app itself is still
  // accepted.
  expect(toolAppOf({ varnokApp: app })).toMatchObject({ account: 'Account name unavailable', target: undefined });
  const target = { label: 'A', url: 'https://linear.app/a' };
  expect(toolAppOf({ varnokApp: { ...app, noAuth: true, resource: target } })).toMatchObject({
    account: 'No account required',
    target,
  });
  // A bracket in the name refuses the whole record.
  expect(toolAppOf({ varnokApp: { ...app, name: 'a]' } })).toBeUndefined();
});
