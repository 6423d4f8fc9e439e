import { hasExactKeys, isBoundedText, isSlug } from './signIn/policyValues.ts';

/** What a plugin's reviewed entry says of a server that comes with the application and runs on this machine. */
export interface ChildEnvPolicy {
  package: string;
  version: string;
  /** Of the package as it was published. */
  integrity: string;
  /** Of its files, as `packageFilesHash` tells. */
  filesHash: string;
  args: string[];
  /** The one secret that the user enters. */
  input: { id: string; type: 'string'; sensitive: true; required: true; title: string; help: string };
  /** The variable that hands it to the server, with the input's id. */
  env: Record<string, string>;
}

export function validChildEnvPolicy(value: unknown): value is ChildEnvPolicy {
  const keys = ['package', 'version', 'integrity', 'filesHash', 'args', 'input', 'env'];
  if (!hasExactKeys(value, keys)) return false;
  const { args, input, env } = value;
  if (!hasExactKeys(input, ['id', 'type', 'sensitive', 'required', 'title', 'help'])) return false;
  const [variable = ''] = Object.keys(Object(env));
  return (
    matches(value.package, /^(@[a-z0-9][a-z0-9._-]*\/)?[a-z0-9][a-z0-9._-]*$/) &&
    matches(value.version, /^\d+\.\d+\.\d+$/) &&
    matches(value.integrity, /^sha512-[A-Za-z0-9+/]{86}==$/) &&
    matches(value.filesHash, /^[0-9a-f]{64}$/) &&
    Array.isArray(args) &&
    args.length >= 1 &&
    args.length <= 4 &&
    args.every(option => matches(option, /^--[a-z0-9]+(-[a-z0-9]+)*$/)) &&
    isSlug(input.id) &&
    input.type === 'string' &&
    input.sensitive === true &&
    input.required === true &&
    isBoundedText(input.title, 80) &&
    isBoundedText(input.help, 700) &&
    hasExactKeys(env, [variable]) &&
    matches(variable, /^[A-Z][A-Z0-9_]{0,63}$/) &&
    env[variable] === input.id
  );
}

function matches(value: unknown, pattern: RegExp) {
  return typeof value === 'string' && pattern.test(value);
}
