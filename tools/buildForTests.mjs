// Tests of the running application always meet the sources as they are.
export { build as default } from './prepare.mjs';
