import { join, relative } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { PlanArtifact } from '../../../protocol/conversation/plans.ts';
import { isObject, trimmedText } from '../../../protocol/values/values.ts';
import { writeNewFile } from './newFiles.ts';
import { noteChange } from './seenFiles.ts';
import { toPosix } from '../toolPaths.ts';

/** The tool "CreatePlan": keeps the model's plan as a Markdown file of the workspace. */
export async function createPlanFile(
  workspaceRoot: string,
  args: any,
  sessionId?: string,
): Promise<PlanArtifact> {
  const plan = trimmedText(args?.plan);
  const overview = trimmedText(args?.overview);
  const todos = todoLines(args?.todos);
  if (!plan && !overview && todos.length === 0) {
    throw new Error('CreatePlan requires at least one of: non-empty `plan`, `overview`, or `todos`.');
  }
  const createdAt = new Date();
  const name = trimmedText(args.name) || extractHeading(plan) || 'Implementation Plan';
  const sections = [
    plan.startsWith('#') ? plan : `# ${name}${plan && `\n\n${plan}`}`,
    overview && `## Overview\n${overview}`,
    todos.length > 0 && `## Todos\n${todos.join('\n')}`,
  ];
  const markdown = `${sections.filter(Boolean).join('\n\n')}\n`;

  const absolutePath = await writeNewFile(
    workspaceRoot,
    join(workspaceRoot, '.orvanteel', 'plans'),
    `${formatTimestamp(createdAt)}-${slugify(name)}`,
    'plan.md',
    markdown,
  );
  await noteChange(sessionId, absolutePath, markdown);
  return {
    name,
    ...(overview && { overview }),
    markdown,
    path: toPosix(relative(workspaceRoot, absolutePath)),
    absolutePath,
    uri: pathToFileURL(absolutePath).href,
    createdAt: createdAt.toISOString(),
  };
}

function todoLines(todos: unknown): string[] {
  return (Array.isArray(todos) ? todos : []).filter(isObject).flatMap(({ content, id }) => {
    const text = trimmedText(content);
    return text ? [`- [ ] ${text}${trimmedText(id) && ` (\`${trimmedText(id)}\`)`}`] : [];
  });
}

/** The text of the first heading of the first level. */
function extractHeading(plan: string) {
  return /^[^\S\r\n]*#[^\S\r\n]+(\S.*)$/m.exec(plan)?.[1]?.trim();
}

/** The local time as YYYYMMDD-HHMMSS. */
function formatTimestamp(date: Date) {
  const [year, ...rest] = [
    date.getFullYear(),
    date.getMonth() + 1,
    date.getDate(),
    date.getHours(),
    date.getMinutes(),
    date.getSeconds(),
  ];
  const [month, day, ...time] = rest.map(part => String(part).padStart(2, '0'));
  return `${year}${month}${day}-${time.join('')}`;
}

function slugify(name: string) {
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  return slug.slice(0, 80) || 'plan';
}
