/** Ends what the call that returned it has begun: a subscription, a watch, a listener. */
export type Off = () => void;
