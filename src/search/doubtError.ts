/** The index may no longer tell the truth. The process that holds it ends, and the next one looks at everything. */
export class DoubtError extends Error {}
