/**
 * The one among these skills that a message names. An id ends with the path of the skill's file, which is another one once
 * the project or the whole home was moved: then it is the skill of the same kind whose file and folder are still called so.
 */
export function findSkillId(ids: string[], named: string): string | undefined {
  if (ids.includes(named)) return named;
  const name = nameOf(named);
  const moved = name === undefined ? [] : ids.filter(id => nameOf(id) === name);
  return moved.length === 1 ? moved[0] : undefined;
}

/** Source, scope, and the end of the path. Of plugins, two may have skills of the same name. */
function nameOf(id: string): string | undefined {
  const [, kind, name] = /^((?!plugin:)\w+:(?:user|project):).*[\\/]([^\\/]+[\\/][^\\/]+)$/s.exec(id) ?? [];
  return name && kind + name;
}
