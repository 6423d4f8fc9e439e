import { LinkButton } from './LinkButton.tsx';
import './OwnGoogleAppGuide.css';

const SETUP_URL =
  'https://console.cloud.google.com/auth/overview/personal?apis=ws,wsmcp,tasksmcp&clientType=desktop&isAgent=true';

interface OwnGoogleAppGuideProps {
  /** Such as "Google Sheets". */
  product: string;
  /** There is no other way to sign in. */
  ownOnly: boolean;
}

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
          Open <LinkButton url={SETUP_URL}>Google's personal setup</LinkButton> and create a project.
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
