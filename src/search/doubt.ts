/** The index may no longer tell the truth. The process that holds it ends, and the next one looks at everything. */
export class DoubtError extends Error {}

/** There can be no index here for now, and ripgrep has to answer. */
export class NoIndexError extends Error {}
