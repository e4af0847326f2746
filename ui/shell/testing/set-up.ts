// Component tests run in a page that has the bridge and looks like the product.
import './stub-bridge';
import '../tokens.css';
import '../base.css';
import '../kit/kit.css';
