import { execFileSync } from 'node:child_process';
import { mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import type { ModelScript, ScriptedTurn } from '@varnok/code-cli/agent/scripted-model';
import type { Locator, Page } from 'playwright';
import { type Application, startApplication } from './application';
import type { TestService } from './service';

/** A click that comes sooner was meant for something else. */
const ANSWER_MS = 400;

/** A project folder with Code open on it, and an agent that does what a test has written down. */
export interface CodeWorkspace {
  application: Application;
  page: Page;
  /** Holds `cart.ts`, committed. */
  folder: string;
  composer: Locator;
  /** Writes a message and sends it. */
  say: (text: string) => Promise<void>;
  /** Allows what the agent asks for, once the question is old enough to be answered. */
  allow: () => Promise<void>;
  /** Runs git in the folder. */
  git: (...args: string[]) => string;
  /** Ends the application and starts it again with what it had kept. */
  restart: () => Promise<CodeWorkspace>;
  close: () => Promise<void>;
}

export async function openCodeWorkspace(
  service: TestService,
  turns: readonly ScriptedTurn[],
  { folder, application, env }: { folder?: string; application?: string; env?: Record<string, string> } = {},
): Promise<CodeWorkspace> {
  const project = folder ?? (await realpath(await mkdtemp(join(tmpdir(), 'varnok-project-'))));
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b', ...args], { cwd: project, encoding: 'utf8' });
  const script = `${project}.json`;
  if (!folder) {
    git('init', '-q', '-b', 'trunk');
    await writeFile(join(project, 'cart.ts'), 'export const total = 1;\n');
    git('add', '.');
    git('commit', '-q', '-m', 'first');
    await writeFile(script, JSON.stringify({ turns } as ModelScript));
  }

  const variables = env ?? { VARNOK_MODEL_SCRIPT: script };
  const running = await startApplication({ service, folder: application, env: variables });
  const { page } = running;
  const composer = page.getByRole('textbox', { name: 'Message Varnok Code' });
  if (!folder) {
    await page.evaluate(async (path) => {
      const { code, prefs } = window.varnokDesktop;
      await code.addFolder(path);
      // A test may end in the middle of a task.
      await prefs.set({ confirmClose: false });
      history.pushState(null, '', '/code');
    }, project);
    await composer.waitFor();
    const name = basename(project);
    await page.getByRole('button', { name: `New session in ${name}` }).click({ force: true });
    await page.getByRole('heading', { name: `What do you want to build in ${name}` }).waitFor();
  }
  return {
    application: running,
    page,
    folder: project,
    composer,
    async say(text) {
      await composer.click();
      await page.keyboard.type(text);
      await page.keyboard.press('Enter');
    },
    async allow() {
      const button = page.getByRole('button', { name: /^Allow once/ });
      await button.waitFor();
      await page.waitForTimeout(ANSWER_MS);
      await button.click();
    },
    git,
    async restart() {
      await running.close({ keep: true });
      return openCodeWorkspace(service, turns, { folder: project, application: running.folder, env });
    },
    async close() {
      await running.close();
      await rm(project, { recursive: true, force: true });
      await rm(script, { force: true });
    },
  };
}
