import { extractSection } from '../../../../shared/utils/markdownSections';
import type { StepContext } from './controllerTypes';
import type { StepPromptInput } from './stepPrompt';

/** Where the agents that build and test a task list what they changed. */
const LISTING_SECTIONS = [/^##\s+Files\s*$/i, /^##\s+Tests\s*$/i];
const LISTED_PATH = /^\s*[-*]\s+`([^`]+)`/gm;

/**
 * Hands on what agents said to those who come after them. Each is a fresh one, and all lanes lie in one worktree, so
 * nobody could tell which files belong to which task. After a restart it begins anew.
 */
export class EarlierAnswers {
  private previousAnswer: string | undefined;
  private readonly filesOfItems = new Map<string, Set<string>>();

  /** `answer` is what the agent's turn ended with. */
  remember({ item }: Pick<StepContext, 'item'>, answer: string | null): void {
    if (!item) {
      this.previousAnswer = answer ?? undefined;
      return;
    }
    const files = this.filesOfItems.get(item.id) ?? new Set();
    this.filesOfItems.set(item.id, files);
    for (const path of listedPaths(answer)) files.add(path);
  }

  /** For the prompt of the next agent. */
  recall({ item }: Pick<StepContext, 'item'>): Pick<StepPromptInput, 'previousAnswer' | 'laneFiles'> {
    if (item) return { laneFiles: [...(this.filesOfItems.get(item.id) ?? [])] };
    return { previousAnswer: this.previousAnswer };
  }
}

function listedPaths(answer: string | null): string[] {
  return LISTING_SECTIONS.flatMap((heading) =>
    Array.from((extractSection(answer, heading) ?? '').matchAll(LISTED_PATH), ([, path = '']) => path),
  );
}
