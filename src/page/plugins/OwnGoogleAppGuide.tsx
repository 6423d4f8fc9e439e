/*
 * Static instructions for signing in with a Google app of one's own, shown by PluginConnectDialog
 * above the fields that the last step refers to.
 */
import { GOOGLE_APP_SETUP_URL } from '../../protocol/settings/publisherAddresses.ts';
import { ExternalLink } from './ExternalLink.tsx';
import './OwnGoogleAppGuide.css';

interface OwnGoogleAppGuideProps {
  /** Such as "Google Sheets". */
  product: string;
  /** There is no other way to sign in. */
  ownOnly: boolean;
}

/**
 * ownOnly changes the opening sentence alone: when true it presents the own app as the way to
 * connect, otherwise as an alternative to Orvanteel's. The steps are the same in both cases.
 */
export function OwnGoogleAppGuide({ product, ownOnly }: OwnGoogleAppGuideProps) {
  return (
    <div className="google-app-guide">
      <p>
        {ownOnly
          ? `${product} connects with your own Google app.`
          : `Sign in to ${product} with your own Google app instead of Orvanteel's.`}
      </p>
      <ol>
        <li>
          Open <ExternalLink url={GOOGLE_APP_SETUP_URL}>Google's personal setup</ExternalLink> and create a
          project.
        </li>
        <li>Name the app, keep “Use this client for an AI-powered agent” on, and continue.</li>
        <li>Paste its client ID and secret below.</li>
      </ol>
      <p>
        Only your Google account can use this app. A Desktop app you already have works too, if that option is
        on.
      </p>
    </div>
  );
}
